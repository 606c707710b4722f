import { realpath, stat } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';

const isInside = (folder: string, path: string) => path.startsWith(folder + sep);

function decodedPath(url: string): string | null {
  try {
    return decodeURIComponent(new URL(url).pathname);
  } catch {
    return null;
  }
}

/** The file that answers an address, never one outside `pagesFolder`. A route of the app gets the start page. */
export async function findPageFile(pagesFolder: string, url: string): Promise<string | null> {
  const path = decodedPath(url);
  if (path === null) return null;
  const root = await realpath(pagesFolder);
  const asked = join(root, path === '' ? '/' : path);
  if (!isInside(root, asked)) return null;

  const file = await realpath(asked).catch(() => null);
  if (file && (await stat(file)).isFile()) return isInside(root, file) ? file : null;
  return extname(path) ? null : join(root, 'index.html');
}
