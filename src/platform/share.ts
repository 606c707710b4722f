import { UserError } from '#lib/user-error.ts';
import { showAlert } from './alerts.ts';
import { showSuccessToast } from './toast.ts';

/**
 * Throws when the clipboard refuses. Some browsers copy only in the press itself: call it there, and give it the promise
 * of a text that has to be read first.
 */
export async function copyText(text: string | Promise<string>): Promise<void> {
  const { clipboard } = navigator;
  if (!clipboard) throw new UserError('This browser cannot copy text.');
  if (typeof text === 'string' || !globalThis.ClipboardItem) return clipboard.writeText(await text);
  const type = 'text/plain';
  await clipboard.write([new ClipboardItem({ [type]: text.then((written) => new Blob([written], { type })) })]);
}

/** Opens the system's share sheet. Where there is none, as on most desktops, the text is copied and a toast says so. */
export async function shareText(title: string, text: string | Promise<string>): Promise<void> {
  try {
    if (navigator.share) return await navigator.share({ title, text: await text });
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

export const canSharePdf = (): boolean => canShareFile(new File(['%PDF'], 'receipt.pdf', { type: 'application/pdf' }));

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
