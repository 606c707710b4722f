import { showAlert } from './alerts.ts';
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

/** Whether a file can go to the system's share sheet. */
export const canShareFile = (file: File): boolean => Boolean(navigator.canShare?.({ files: [file] }));

/** The share sheet opens only soon after a press. Where the file took longer, a button asks for another one. */
export async function shareFile(file: File, title: string): Promise<void> {
  try {
    await navigator.share({ files: [file], title });
  } catch (error) {
    const name = error instanceof DOMException ? error.name : '';
    if (name === 'AbortError') return;
    if (name !== 'NotAllowedError') throw error;
    showAlert(title, 'It is ready to send.', [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Share', onPress: () => void shareFile(file, title) },
    ]);
  }
}
