import { spawnSync } from 'node:child_process';

const DOWNLOAD_LIMIT_MS = 5 * 60_000;

/** Chromium refuses its sandbox to root. */
export const ELECTRON_SWITCHES = process.getuid?.() === 0 ? ['--no-sandbox'] : [];

/** Electron's program, or why it can't be used. Its package downloads the program when first asked for it. */
export function findElectron(): { program: string } | { whyNot: string } {
  console.log('Looking for Electron (the first time, it is downloaded)…');
  const asked = spawnSync(process.execPath, ['--print', 'require("electron")'], {
    encoding: 'utf8',
    timeout: DOWNLOAD_LIMIT_MS,
  });
  const program = asked.status === 0 && asked.stdout.trim().split('\n').at(-1);
  if (!program) return { whyNot: 'Electron could not be downloaded' };
  const tried = spawnSync(program, [...ELECTRON_SWITCHES, '--version'], { timeout: 30_000 });
  return tried.status === 0 ? { program } : { whyNot: 'Electron does not start on this machine' };
}
