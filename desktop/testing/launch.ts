import { type ChildProcess, type ForkOptions, fork } from 'node:child_process';
import { join } from 'node:path';
import type { StandInSettings } from './settings.ts';

/** Starts the app in `settings.appFolder` as Electron would, in a process of its own. */
export function launchStandIn(settings: StandInSettings, options: ForkOptions = {}): ChildProcess {
  return fork(join(import.meta.dirname, 'run.ts'), [JSON.stringify(settings)], { execArgv: [], ...options });
}
