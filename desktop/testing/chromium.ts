import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { settings } from './settings.ts';

interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
}

export const PROFILE_FOLDER = join(settings.dataFolder, 'profile');

const SWITCHES = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-features=Translate',
  // The first window has neither tabs nor an address bar.
  '--app=data:text/html,',
];

let child: ChildProcess | undefined;
let lastId = 0;
const waiting = new Map<number, PromiseWithResolvers<unknown>>();

/** DevTools events by name; those of one page as "<session id> <name>". Also "exit". */
export const devTools = new EventEmitter().setMaxListeners(0);

export function send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
  const answer = Promise.withResolvers<unknown>();
  waiting.set(++lastId, answer);
  (child?.stdio[3] as Writable | undefined)?.write(`${JSON.stringify({ id: lastId, method, params, sessionId })}\0`);
  return answer.promise as Promise<Result>;
}

/** For a command whose page or request may be gone by now. */
export function post(method: string, params?: object, sessionId?: string): void {
  send(method, params, sessionId).catch(() => {});
}

function receive({ id = 0, result, error, method, params, sessionId }: Message): void {
  if (method) devTools.emit(sessionId ? `${sessionId} ${method}` : method, params);
  else if (error) waiting.get(id)?.reject(new Error(error.message));
  else waiting.get(id)?.resolve(result);
  waiting.delete(id);
}

/** Chromium ends by itself when the pipe closes, so none is left behind by a host that was killed. */
export async function startChromium(hostSwitches: string[]): Promise<void> {
  const args = [...SWITCHES, ...hostSwitches, ...(settings.chromiumArgs ?? []), `--user-data-dir=${PROFILE_FOLDER}`];
  if (settings.isHeadless) args.push('--headless', '--disable-gpu', '--screen-info={1920x1080}');
  // Chromium refuses its sandbox to root, and containers seldom allow it.
  if (settings.isControlled || process.getuid?.() === 0) args.push('--no-sandbox');
  child = spawn(settings.chromium, args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] });

  let rest = '';
  (child.stdio[4] as Readable).setEncoding('utf8').on('data', (text: string) => {
    const messages = (rest + text).split('\0');
    rest = messages.pop() ?? '';
    for (const message of messages) receive(JSON.parse(message));
  });
  // A broken pipe is followed by the exit.
  for (const pipe of child.stdio) pipe?.on('error', () => {});
  child.on('exit', () => devTools.emit('exit'));

  const { promise: failure, reject } = Promise.withResolvers<never>();
  child.on('error', reject).on('exit', () => reject(new Error(`${settings.chromium} did not start.`)));
  const { product } = await Promise.race([send<{ product: string }>('Browser.getVersion'), failure]);
  Object.assign(process.versions, { chrome: product.split('/')[1] });
}

/** An orderly end: Chromium writes the pages' storage to disk first. */
export async function stopChromium(): Promise<void> {
  if (!child || child.exitCode !== null || child.signalCode) return;
  post('Browser.close');
  await new Promise((resolve) => child?.once('exit', resolve));
}
