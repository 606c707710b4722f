import { UserError } from '#lib/user-error.ts';

/** In the picture's own pixels. It may reach beyond the picture. */
export interface PictureArea {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Zoomed far out, an area would need more memory than a phone has. */
const MAX_SIDE_PX = 4096;

/** A part of the picture, as a JPEG at full quality. */
export async function cropImage(uri: string, areaOf: (width: number, height: number) => PictureArea): Promise<string> {
  const image = new Image();
  image.src = uri;
  await image.decode().catch((cause) => {
    throw new UserError('That file is not a picture that can be read here.', { cause });
  });
  const { x, y, width, height } = areaOf(image.naturalWidth, image.naturalHeight);
  const scale = Math.min(1, MAX_SIDE_PX / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new UserError('Could not crop that picture.');
  // A JPEG has no transparency, and a logo's would turn black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.scale(scale, scale);
  context.drawImage(image, -x, -y);
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg', quality: 1 }));
}

/** The middle of the picture in the given shape. */
export const cropImageToAspect = (uri: string, [across, down]: readonly [number, number]): Promise<string> =>
  cropImage(uri, (wholeWidth, wholeHeight) => {
    const width = Math.round(Math.min(wholeWidth, (wholeHeight * across) / down));
    const height = Math.round(Math.min(wholeHeight, (wholeWidth * down) / across));
    return { x: Math.round((wholeWidth - width) / 2), y: Math.round((wholeHeight - height) / 2), width, height };
  });
