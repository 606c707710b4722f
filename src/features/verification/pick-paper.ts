import { pickFile } from '#platform/capabilities/pickers.ts';

/** Opens the file dialog, and hands a photo or a PDF to `send`. Null when nothing was picked. */
export async function withPickedPaper<Result>(
  send: (uri: string, picked: { fileName: string; mimeType: string }) => Promise<Result>,
): Promise<Result | null> {
  const file = await pickFile('image/*,application/pdf');
  if (!file) return null;
  const uri = URL.createObjectURL(file);
  try {
    return await send(uri, { fileName: file.name, mimeType: file.type });
  } finally {
    URL.revokeObjectURL(uri);
  }
}
