/*
 * Gets pictures and documents from the user and reads what was picked. Gallery pictures pass
 * through the file dialog and come back as object addresses, while camera photos are left to the
 * capture module. Picked documents, whether held as a blob or known by address, are opened first
 * and then read as text or bytes.
 */
import { UserError } from '#lib/user-error.ts';
import { requestWebCameraCapture } from './camera-capture.ts';

const PICTURE_TYPES = 'image/jpeg,image/png,image/webp,image/gif,image/heic,image/heif';
const DEFAULT_PHOTO_QUALITY = 0.85;

/** Opens the system's file dialog; null when it is closed without a choice. */
export function pickFile(accept: string): Promise<File | null> {
  return new Promise((resolve) => {
    const input = Object.assign(document.createElement('input'), { type: 'file', accept, hidden: true });
    const finish = () => {
      // After a cancel the list is empty, so the promise resolves with null; it never stays open
      // once either event has come.
      resolve(input.files?.[0] ?? null);
      input.remove();
    };
    input.addEventListener('change', finish);
    input.addEventListener('cancel', finish);
    document.body.append(input);
    input.click();
  });
}

/** The object address of the chosen picture, or null. */
export async function pickImageFromGallery(): Promise<string | null> {
  const file = await pickFile(PICTURE_TYPES);
  // An object address keeps its file in memory until it is revoked, which is up to the caller.
  return file && URL.createObjectURL(file);
}

/** The object address of the photo taken, or null. */
export const pickImageFromCamera = ({ quality = DEFAULT_PHOTO_QUALITY } = {}): Promise<string | null> =>
  requestWebCameraCapture({ quality });

type PickedDocument = { file: Blob; uri?: string } | { file?: undefined; uri: string };

/**
 * A Blob and a Response both offer `text` and `arrayBuffer`, so the two readers below need not
 * know which they got.
 */
async function openDocument(picked: PickedDocument): Promise<Blob | Response> {
  if (picked.file) return picked.file;
  const response = await fetch(picked.uri);
  // `fetch` resolves for a status like 404 too, and without this check the error page would be
  // read as the document.
  if (!response.ok) throw new Error(`Could not read file (${response.status})`);
  return response;
}

function unreadable(cause: unknown): never {
  throw new UserError('Could not read file.', { cause });
}

export const readDocumentPickerText = async (picked: PickedDocument): Promise<string> =>
  (await openDocument(picked)).text().catch(unreadable);

export const readDocumentPickerBytes = async (picked: PickedDocument): Promise<Uint8Array<ArrayBuffer>> =>
  new Uint8Array(await (await openDocument(picked)).arrayBuffer().catch(unreadable));
