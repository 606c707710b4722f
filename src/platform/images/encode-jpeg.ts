import { UserError } from '#lib/user-error.ts';
import { readImage } from './image-files.ts';

export interface EncodingStep {
  /** The height follows. Without one the photo keeps its size. */
  width?: number;
  quality: number;
}

/** Writes a new JPEG and returns its object URL. Fails for a file that this browser cannot decode. */
export async function encodeJpeg(uri: string, step: EncodingStep): Promise<string> {
  const file = await readImage(uri);
  if (!file) throw new UserError('The picture could not be read.');
  const picture = await createImageBitmap(file);
  try {
    const { width = picture.width, quality } = step;
    const canvas = new OffscreenCanvas(width, Math.max(1, Math.round((picture.height * width) / picture.width)));
    const context = canvas.getContext('2d');
    if (!context) throw new UserError('The picture could not be drawn.');
    // JPEG has no transparency: a cut-out product would stand on black.
    context.fillStyle = '#fff';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.imageSmoothingQuality = 'high';
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg', quality }));
  } finally {
    picture.close();
  }
}
