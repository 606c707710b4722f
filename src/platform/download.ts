/*
 * Hands text to the browser as a download by clicking a temporary link to an object address.
 */
import { withByteOrderMark } from '#lib/csv.ts';

/** Saves `content` as a file in the user's downloads. */
export function downloadTextFileInBrowser(
  fileName: string,
  content: string,
  mimeType = 'text/csv;charset=utf-8;',
): void {
  if (typeof document === 'undefined') throw new Error('Browser download is not available.');
  // Only CSV gets the mark, by which spreadsheet programs such as Excel recognise UTF-8; other
  // types are saved unchanged.
  const text = mimeType.startsWith('text/csv') ? withByteOrderMark(content) : content;
  const url = URL.createObjectURL(new Blob([text], { type: mimeType }));
  const link = Object.assign(document.createElement('a'), { href: url, download: fileName, hidden: true });
  document.body.append(link);
  link.click();
  link.remove();
  URL.revokeObjectURL(url);
}
