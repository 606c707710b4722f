/*
 * Loads the icon from the first of two places that has the file, or gives undefined.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type NativeImage, nativeImage } from 'electron';
import { HOST_FOLDER } from '../environment.ts';

const PLACES = [join(HOST_FOLDER, '..', 'assets', 'images', 'icon.png'), join(HOST_FOLDER, 'assets', 'icon.png')];

export function loadAppIcon(): NativeImage | undefined {
  const path = PLACES.find((place) => existsSync(place));
  const icon = path ? nativeImage.createFromPath(path) : undefined;
  // Electron returns an empty image for a file it can't decode.
  return icon?.isEmpty() ? undefined : icon;
}
