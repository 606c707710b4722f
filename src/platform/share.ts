import { showSuccessToast } from './toast.ts';

/** Throws when the clipboard refuses. */
export async function copyText(text: string): Promise<void> {
  if (!navigator.clipboard) throw new Error('This browser cannot copy text.');
  await navigator.clipboard.writeText(text);
}

/** Opens the system's share sheet. Where there is none, as on most desktops, the text is copied and a toast says so. */
export async function shareText(title: string, text: string): Promise<void> {
  try {
    if (navigator.share) return await navigator.share({ title, text });
  } catch (error) {
    // The user closed the sheet.
    if (error instanceof DOMException && error.name === 'AbortError') return;
    console.warn('[Share] The share sheet failed; copying instead', error);
  }
  await copyText(text);
  showSuccessToast('Copied. Paste it into a message.');
}
