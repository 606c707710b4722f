// The installers are plain files in the releases folder.
import { createReadStream, existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { OpenCall } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { Refusal } from '../core/refusal.ts';

/**
 * `os` is what a request asks for and `app` the key in the public list; they differ for `win` and
 * `windows`. Without a `type`, the file is sent as `application/octet-stream`.
 */
const INSTALLERS = [
  { os: 'android', app: 'android', name: 'tavo-pos.apk', type: 'application/vnd.android.package-archive' },
  { os: 'win', app: 'windows', name: 'tavo-pos.exe' },
  { os: 'mac', app: 'mac', name: 'tavo-pos.dmg' },
  { os: 'linux', app: 'linux', name: 'tavo-pos.AppImage' },
];

/**
 * The folder is looked at on each call, so a file put there or removed counts at once.
 */
const published = (cloud: Cloud) =>
  INSTALLERS.map((each) => ({ ...each, path: join(cloud.settings.releases_folder, each.name) })).filter(({ path }) =>
    existsSync(path),
  );

export const publishedApps = (cloud: Cloud): string[] => published(cloud).map(({ app }) => app);

/** Opens the file only when somebody reads: the answer to a HEAD is dropped unread. */
async function* bytesOf(path: string, start: number, end: number) {
  // Both ends are included. An empty file gives 0 and -1, and so no bytes.
  if (end >= start) yield* createReadStream(path, { start, end });
}

/** The file, or the part of it that `Range` asks for. */
export function installer({ cloud, header }: OpenCall, os: string | undefined): Response {
  const file = published(cloud).find((each) => each.os === os);
  if (!file) throw new Refusal(404, 'No installer has been published for this system.');
  const { size } = statSync(file.path);
  // Only `bytes=4-` and `bytes=4-7` are understood. Any other form, such as `bytes=-5` or several
  // parts, gets the whole file with a 200.
  const range = /^bytes=(\d+)-(\d*)$/.exec(header('Range') ?? '');
  const start = Number(range?.[1] ?? 0);
  // Of 10 bytes, `bytes=4-` and `bytes=4-99` both end at 9, which makes 6 bytes; `bytes=10-`
  // starts behind the end and gets the 416.
  const end = Math.min(range?.[2] ? Number(range[2]) : size, size - 1);
  if (range && start > end) return new Response(null, { status: 416, headers: { 'Content-Range': `bytes */${size}` } });

  const chunks = bytesOf(file.path, start, end);
  // With the usual mark of 1, `pull` would run at once and open the file unasked; 0 makes it wait
  // for a reader.
  const body = new ReadableStream(
    {
      async pull(stream) {
        const { done, value } = await chunks.next();
        if (done) stream.close();
        else stream.enqueue(value);
      },
      // Ends the generator, which closes the file when a download is broken off.
      cancel: async () => void (await chunks.return()),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, {
    status: range ? 206 : 200,
    headers: {
      'Content-Type': file.type ?? 'application/octet-stream',
      'Content-Length': String(end - start + 1),
      'Content-Disposition': `attachment; filename="${file.name}"`,
      'Accept-Ranges': 'bytes',
      ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
    },
  });
}
