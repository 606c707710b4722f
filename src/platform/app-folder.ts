import { hasAppFiles, nullWhenMissing } from './app-files.ts';

/** A flat folder in the app's own storage. */
export interface AppFolder {
  path: string;
  list(): Promise<string[]>;
  /** Null when there is no such file. */
  read(name: string): Promise<Blob | null>;
  write(name: string, contents: Blob): Promise<void>;
  /** Replaces a file of the new name. */
  move(name: string, newName: string): Promise<void>;
  remove(name: string): Promise<void>;
}

type Movable = FileSystemFileHandle & { move?(folder: FileSystemDirectoryHandle, name: string): Promise<void> };

/** Creates what is missing of the path. Null where the browser keeps no files. */
export async function openAppFolder(...names: string[]): Promise<AppFolder | null> {
  if (!hasAppFiles()) return null;
  let directory = await navigator.storage.getDirectory();
  for (const name of names) directory = await directory.getDirectoryHandle(name, { create: true });

  const folder: AppFolder = {
    path: `/${names.join('/')}`,
    list: () => Array.fromAsync(directory.keys()),
    read: async (name) => (await directory.getFileHandle(name).catch(nullWhenMissing))?.getFile() ?? null,
    write: async (name, contents) =>
      contents.stream().pipeTo(await (await directory.getFileHandle(name, { create: true })).createWritable()),
    async move(name, newName) {
      const file: Movable = await directory.getFileHandle(name);
      if (file.move) return file.move(directory, newName);
      await folder.write(newName, await file.getFile());
      await folder.remove(name);
    },
    remove: (name) => directory.removeEntry(name),
  };
  return folder;
}
