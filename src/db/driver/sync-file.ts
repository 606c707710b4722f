/** What only a worker may do with a file of the origin-private file system. */
export interface SyncFile {
  read(bytes: Uint8Array, options: { at: number }): number;
  write(bytes: ArrayBufferView, options: { at: number }): number;
  getSize(): number;
  truncate(size: number): void;
  flush(): void;
  close(): void;
}

export type SyncFileHandle = FileSystemFileHandle & {
  createSyncAccessHandle(): Promise<SyncFile>;
  move(folder: FileSystemDirectoryHandle, name: string): Promise<void>;
};
