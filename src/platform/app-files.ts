// Small files in the app's own storage. They lie beside the database's folder, so a wipe leaves them alone.

export const hasAppFiles = (): boolean =>
  typeof FileSystemFileHandle !== 'undefined' && 'createWritable' in FileSystemFileHandle.prototype;

const root = () => navigator.storage.getDirectory();

export function nullWhenMissing(error: unknown): null {
  if (error instanceof DOMException && error.name === 'NotFoundError') return null;
  throw error;
}

export async function readAppFile(name: string): Promise<string | null> {
  if (!hasAppFiles()) return null;
  const file = await (await root()).getFileHandle(name).catch(nullWhenMissing);
  // A first write that was cut short leaves an empty file.
  return (file && (await (await file.getFile()).text())) || null;
}

/** The browser swaps the contents in at the end, so a write that is cut short leaves the earlier ones whole. */
async function writeFileIn(folder: FileSystemDirectoryHandle, name: string, contents: string | Blob) {
  const handle = await folder.getFileHandle(name, { create: true });
  const stream = await handle.createWritable();
  await stream.write(contents);
  await stream.close();
  return handle;
}

export async function writeAppFile(name: string, text: string): Promise<void> {
  await writeFileIn(await root(), name, text);
}

export async function deleteAppFile(name: string): Promise<void> {
  if (hasAppFiles()) await (await root()).removeEntry(name).catch(nullWhenMissing);
}
