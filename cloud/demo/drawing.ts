import { readFileSync } from 'node:fs';
import type { Cloud } from '../core/cloud.ts';
import { storeFile } from '../media/files.ts';

/** Puts one of `drawings/` on the image service. */
export const storeDrawing = (cloud: Cloud, folder: string, name: string) =>
  storeFile(cloud, `/${folder}/${name}.svg`, readFileSync(new URL(`drawings/${name}.svg`, import.meta.url)));
