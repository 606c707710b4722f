/** The middle of the picture in the given shape, as a JPEG at full quality. */
export async function cropImageToAspect(uri: string, [across, down]: readonly [number, number]): Promise<string> {
  const image = new Image();
  image.src = uri;
  await image.decode().catch((cause) => {
    throw new Error('That file is not a picture that can be read here.', { cause });
  });
  const { naturalWidth, naturalHeight } = image;
  const width = Math.round(Math.min(naturalWidth, (naturalHeight * across) / down));
  const height = Math.round(Math.min(naturalHeight, (naturalWidth * down) / across));
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Could not crop that picture.');
  // A JPEG has no transparency, and a logo's would turn black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.drawImage(image, -Math.round((naturalWidth - width) / 2), -Math.round((naturalHeight - height) / 2));
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg', quality: 1 }));
}
