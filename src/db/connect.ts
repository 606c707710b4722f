import type { Connection } from './driver/protocol.ts';

export type Opening = typeof import('./opening.ts');

let loaded: Opening | undefined;

/** The sign-in stands before the page knows how to open and mend a file. */
export async function opening(): Promise<Opening> {
  loaded ??= await import('./opening.ts');
  return loaded;
}

export const connect = async (): Promise<Connection> => (await opening()).connect();
