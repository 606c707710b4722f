/** Without it a spreadsheet takes the text for an older encoding, and Kɔfi's name for gibberish. */
const BYTE_ORDER_MARK = '\uFEFF';

/** Saves `content` as a file in the user's downloads. */
export function downloadTextFileInBrowser(
  fileName: string,
  content: string,
  mimeType = 'text/csv;charset=utf-8;',
): void {
  if (typeof document === 'undefined') throw new Error('Browser download is not available.');
  const isUnmarkedSheet = mimeType.startsWith('text/csv') && !content.startsWith(BYTE_ORDER_MARK);
  const url = URL.createObjectURL(new Blob([isUnmarkedSheet ? BYTE_ORDER_MARK : '', content], { type: mimeType }));
  const link = Object.assign(document.createElement('a'), { href: url, download: fileName, hidden: true });
  document.body.append(link);
  link.click();
  link.remove();
  URL.revokeObjectURL(url);
}
