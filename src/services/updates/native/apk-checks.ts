// Tells a whole Android package, which is a ZIP archive, from a cut-off file or an error page.

export const MIN_APK_BYTES = 1024 * 1024;
export const APK_HEAD_BYTES = 16;
const ZIP_EOCD_BYTES = 22;
/** The end record with the longest comment that it may have. */
export const ZIP_EOCD_SEARCH_MAX = ZIP_EOCD_BYTES + 0xffff;
export const CORRUPT_APK_USER_MESSAGE = 'The update file was incomplete or corrupted. Tap Update to download it again.';

const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf];
const ZIP_LOCAL_HEADER = [0x50, 0x4b, 3, 4];
const ZIP_END_RECORD = [0x50, 0x4b, 5, 6];

type Flaw = 'too_small' | 'size_mismatch' | 'html' | 'not_zip' | 'missing_eocd' | 'bad_central_dir';

interface DownloadedApk {
  size: number;
  expectedSize?: number;
  head: Uint8Array;
  tail: Uint8Array;
}

export const decodeBase64ToBytes = (text: string): Uint8Array =>
  Uint8Array.from(atob(text), (character) => character.charCodeAt(0));

/**
 * A byte past the end is undefined and equals nothing, so input shorter than the prefix fails.
 */
export const bytesStartWith = (bytes: Uint8Array, prefix: number[]): boolean =>
  prefix.every((byte, at) => bytes[at] === byte);

export function looksLikeHtmlOrJson(head: Uint8Array): boolean {
  // A byte order mark is stepped over and blanks are allowed, so that a page beginning with them
  // is still known by its first real character.
  const start = bytesStartWith(head, BYTE_ORDER_MARK) ? BYTE_ORDER_MARK.length : 0;
  return /^[ \t\n\r]*[<{[]/.test(String.fromCharCode(...head.subarray(start)));
}

/**
 * Keeps the offset, because a subarray shares the buffer of the array it was cut from.
 */
const viewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);

/** -1 without a record that ends exactly where the file does. */
export function findZipEocdOffset(tail: Uint8Array): number {
  const view = viewOf(tail);
  // Starts at the last place where a 22-byte record fits. A shorter tail starts below zero and
  // gives -1.
  for (let at = tail.length - ZIP_EOCD_BYTES; at >= 0; at--) {
    // The comment's length stands at byte 20. In a 1000-byte tail, a record at 968 with a 10-byte
    // comment ends at 1000 and matches.
    const end = at + ZIP_EOCD_BYTES + view.getUint16(at + 20, true);
    if (end === tail.length && bytesStartWith(tail.subarray(at), ZIP_END_RECORD)) return at;
  }
  return -1;
}

function findFlaw({ size, expectedSize = 0, head, tail }: DownloadedApk): Flaw | undefined {
  const expected = Number.isFinite(expectedSize) ? Math.trunc(expectedSize) : 0;
  if (!Number.isFinite(size) || size < MIN_APK_BYTES) return 'too_small';
  // An expected size that is missing, not finite or below the minimum is not compared.
  if (expected >= MIN_APK_BYTES && expected !== size) return 'size_mismatch';
  if (looksLikeHtmlOrJson(head)) return 'html';
  if (!bytesStartWith(head, ZIP_LOCAL_HEADER)) return 'not_zip';
  const record = findZipEocdOffset(tail);
  if (record < 0) return 'missing_eocd';
  // The directory's start plus its length must not pass the end record. In a 5,000,000-byte file
  // with a 1000-byte tail and the record at 978, the limit is 4,999,978.
  const directoryEnd = viewOf(tail).getUint32(record + 16, true) + viewOf(tail).getUint32(record + 12, true);
  return directoryEnd > size - tail.length + record ? 'bad_central_dir' : undefined;
}

export function assessDownloadedApk(apk: DownloadedApk): { ok: boolean; reason?: Flaw } {
  const reason = findFlaw(apk);
  return reason ? { ok: false, reason } : { ok: true };
}
