// The copy in Documents outlives the program's own data. Whoever has lost those may open another outlet first: what was
// unsent at the one before then stays in the file, beside the new copy, until that outlet is opened.
import { asRecord, asRecords, omit, parseJson } from '#lib/values.ts';
import type { DesktopHostApi } from '#platform/bridge/api.ts';
import { getDesktopHostApi } from '#platform/runtime.ts';
import { packOf, type RescuePack } from './pack.ts';

type Host = Pick<
  DesktopHostApi,
  'readPendingUploadsBackup' | 'writePendingUploadsBackup' | 'clearPendingUploadsBackup'
>;

/** Of outlets that this installation has not opened yet. Null until the file has been read. */
let waiting: RescuePack[] | null = null;

function answered<Answer extends { ok: boolean; error?: string }>(answer: Answer): Extract<Answer, { ok: true }> {
  if (!answer.ok) throw new Error(answer.error);
  return answer as Extract<Answer, { ok: true }>;
}

async function read(host: Host): Promise<string | null> {
  const { contents } = answered(await host.readPendingUploadsBackup());
  waiting = asRecords(asRecord(parseJson(contents)).waiting) as unknown as RescuePack[];
  return contents;
}

async function write(host: Host, text: string): Promise<void> {
  if (!waiting) await read(host);
  const whole = waiting?.length ? JSON.stringify({ ...asRecord(parseJson(text)), waiting }) : text;
  answered(await host.writePendingUploadsBackup(whole));
}

async function clear(host: Host): Promise<void> {
  if (!waiting) await read(host);
  const [first] = waiting ?? [];
  if (first) await write(host, JSON.stringify(await packOf(first.storeId)));
  else answered(await host.clearPendingUploadsBackup());
}

export const documentsOf = (host: Host) => ({
  read: () => read(host),
  write: (text: string) => write(host, text),
  clear: () => clear(host),
});

export async function keepWaiting(pack: RescuePack): Promise<void> {
  const host = getDesktopHostApi();
  if (!host || pack.queue.length === 0) return;
  if (!waiting) await read(host);
  waiting = [...(waiting ?? []), omit(pack, ['waiting']) as unknown as RescuePack];
  await clear(host);
}

export async function isWaiting(storeId: string): Promise<boolean> {
  const host = getDesktopHostApi();
  if (host && !waiting) await read(host);
  return waiting?.some((pack) => pack.storeId === storeId) ?? false;
}

/** Gives `takeIn` what waits for this outlet, and then lets go of it. */
export async function takeWaiting(storeId: string, takeIn: (pack: RescuePack) => Promise<unknown>): Promise<void> {
  const host = getDesktopHostApi();
  if (!host) return;
  const text = await read(host);
  const isOfStore = (pack: RescuePack) => pack.storeId === storeId;
  for (const pack of waiting?.filter(isOfStore) ?? []) await takeIn(pack);
  waiting = waiting?.filter((pack) => !isOfStore(pack)) ?? [];
  await write(host, JSON.stringify(omit(asRecord(parseJson(text)), ['waiting'])));
}
