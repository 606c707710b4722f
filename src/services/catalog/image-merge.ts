/**
 * Settles the order of product pictures in memory, without reading or writing storage. The merge
 * puts the cloud's pictures after the device's own, so that no two of one product share a place.
 * The lists passed in are left as they were, and the caller stores the result.
 */
interface PlacedImage {
  id: string;
  product_id: string;
  display_order: number;
}

/** The picture is a file on this device, not an address in the cloud. */
export function isLocalFileImageRef(imagePath?: string | null, imageUrl?: string | null): boolean {
  // The path comes first, so its scheme decides when both are given.
  const reference = `${imagePath ?? ''} ${imageUrl ?? ''}`.trim();
  if (/^(file|content|ph|asset):/i.test(reference)) return true;
  return Boolean(imagePath) && !imagePath?.includes('://') && !/^(https?:)?\/\//i.test(reference);
}

/**
 * The id breaks a tie, so merging the same pictures again gives the same places.
 */
const byPlace = (a: PlacedImage, b: PlacedImage) => a.display_order - b.display_order || a.id.localeCompare(b.id);

/** The device's own pictures keep their places; one from the cloud moves on to the next free place. */
export function planProductImageMerge<Image extends PlacedImage>(images: {
  serverImages: readonly Image[];
  preservedImages: readonly Image[];
}): { toWrite: Image[]; preservedIds: Set<string> } {
  const preservedIds = new Set(images.preservedImages.map((image) => image.id));
  const inTurn = [
    ...images.preservedImages.toSorted(byPlace),
    ...images.serverImages.filter((image) => !preservedIds.has(image.id)).sort(byPlace),
  ];
  const taken = new Set<string>();
  const toWrite = inTurn.map((image) => {
    // With device pictures at 0 and 1, cloud pictures at 0 and 1 end at 2 and 3. A negative order
    // counts as 0.
    let place = Math.max(0, image.display_order);
    while (taken.has(`${image.product_id}:${place}`)) place += 1;
    taken.add(`${image.product_id}:${place}`);
    return { ...image, display_order: place };
  });
  return { toWrite, preservedIds };
}

export function pickPrimaryImage<
  Image extends { display_order: number; uploaded_at?: string | null; created_at?: string | null },
>(images: readonly Image[]): Image | null {
  const timeOf = (image: Image) => image.uploaded_at || image.created_at || '';
  // At equal order the earliest wins, and a picture without a time comes before dated ones.
  return images.toSorted((a, b) => a.display_order - b.display_order || timeOf(a).localeCompare(timeOf(b)))[0] ?? null;
}
