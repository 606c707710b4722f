/*
 * Builds a file name for a media asset from its own name, its address or its ids, cleaned for use
 * in a folder and kept apart from the names in use there.
 */
import type { MediaAsset } from './media-cache.ts';

const EXTENSIONS: Record<string, string> = {
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/png': 'png',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'application/pdf': 'pdf',
};

const clean = (text: string) => text.replace(/[^\w.-]/g, '_');
const lastSegment = (url: string) => url.slice(url.lastIndexOf('/') + 1);
const extensionOf = (name = '') => /\.([^.]{1,5})$/.exec(name)?.[1];
/**
 * The lookbehind wants a character before the dot, so '.jpg' stays whole instead of becoming
 * empty.
 */
const withoutExtension = (name = '') => name.replace(/(?<=.)\.[^.]*$/, '');

/** A name that stays inside the folder it is put in. */
export const isPlainFileName = (name: string): boolean => /^[\w.-]+$/.test(name) && !/^\.+$/.test(name);

export function newMediaFileName(asset: MediaAsset, position: number, inUse: ReadonlySet<string>): string {
  const { filename, url = '', mimeType = '' } = asset;
  const extension = extensionOf(filename) ?? extensionOf(lastSegment(url.replace(/\?.*/, ''))) ?? EXTENSIONS[mimeType];
  // A mimeType such as 'constructor' would find an inherited function in EXTENSIONS, hence the
  // check for a string.
  const ending = typeof extension === 'string' ? `.${clean(extension.toLowerCase())}` : '';
  const given = clean(
    withoutExtension(filename) ||
      withoutExtension(lastSegment(url)) ||
      asset.productId ||
      asset.entityId ||
      asset.id ||
      '',
  );
  const base = isPlainFileName(given) ? given : `asset-${position}`;
  let name = base + ending;
  // With 'a.jpg' and 'a-1.jpg' in use, this ends at 'a-2.jpg'. The caller has to add the result to
  // inUse itself.
  for (let copy = 1; inUse.has(name); copy++) name = `${base}-${copy}${ending}`;
  return name;
}
