import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { chromium } from 'playwright-core';

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome.exe'];

const onPath = (names: string[]): string[] =>
  (process.env.PATH ?? '').split(delimiter).flatMap((dir) => names.map((name) => join(dir, name)));

const firstOf = (paths: string[]): string | null => paths.find((path) => existsSync(path)) ?? null;

/** The Chromium named in `CHROMIUM_PATH`, else the one on PATH, else Playwright's own download. */
export const findChromium = (): string | null =>
  process.env.CHROMIUM_PATH || firstOf([...onPath(NAMES), chromium.executablePath()]);

/** The Firefox named in `FIREFOX_PATH`, else Debian's. What other systems call `firefox` may be a stub that installs one. */
export const findFirefox = (): string | null => process.env.FIREFOX_PATH || firstOf(onPath(['firefox-esr']));
