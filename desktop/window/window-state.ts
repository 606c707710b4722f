/*
 * Remembers a window's position, size, and maximised and full-screen flags in a JSON file under
 * the user data folder. Loading replaces unusable values one by one, the opening bounds are then
 * checked against the connected displays, and attaching the window applies the flags once and
 * saves later changes.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, type BrowserWindow, screen } from 'electron';
import { asRecord, isNumber } from '../values.ts';

interface Bounds {
  x?: number;
  y?: number;
  width: number;
  height: number;
}

interface WindowState extends Bounds {
  isMaximized: boolean;
  isFullScreen: boolean;
}

const DEFAULT_BOUNDS = { width: 1366, height: 900 };
/**
 * On a work area that starts at 0 and is 1920 wide, x may go down to -50 and the right edge up to
 * 1970.
 */
const OVERHANG = 50;
const SAVE_DELAY_MS = 500;

/**
 * A function, so the path is looked up at each use and not while the module loads.
 */
const statePath = () => join(app.getPath('userData'), 'window-state.json');

/**
 * A missing file gives an empty record silently; one that cannot be read or parsed gives the same
 * after a warning, so startup goes on with defaults.
 */
function readFile(): Record<string, unknown> {
  try {
    return existsSync(statePath()) ? asRecord(JSON.parse(readFileSync(statePath(), 'utf8'))) : {};
  } catch (error) {
    console.warn('[Window state] Could not be read:', error);
    return {};
  }
}

export function loadState(): WindowState {
  const { x, y, width, height, isMaximized, isFullScreen } = readFile();
  return {
    ...(isNumber(x) && isNumber(y) && { x, y }),
    width: isNumber(width) ? width : DEFAULT_BOUNDS.width,
    height: isNumber(height) ? height : DEFAULT_BOUNDS.height,
    isMaximized: Boolean(isMaximized),
    isFullScreen: Boolean(isFullScreen),
  };
}

/**
 * One display has to hold the whole window, give or take the overhang.
 */
function isVisibleOnAnyDisplay({ x, y, width, height }: Bounds): boolean {
  if (x === undefined || y === undefined) return false;
  return screen
    .getAllDisplays()
    .some(
      ({ workArea: area }) =>
        x >= area.x - OVERHANG &&
        y >= area.y - OVERHANG &&
        x + width <= area.x + area.width + OVERHANG &&
        y + height <= area.y + area.height + OVERHANG,
    );
}

/** A position on a monitor that is gone is left out, and the system places the window. */
export function startingBounds({ x, y, width, height }: WindowState): Bounds {
  return isVisibleOnAnyDisplay({ x, y, width, height }) ? { x, y, width, height } : { width, height };
}

function saveState(window: BrowserWindow): void {
  // A minimised window no longer says that it was maximised.
  if (window.isDestroyed() || window.isMinimized()) return;
  const isMaximized = window.isMaximized();
  const isFullScreen = window.isFullScreen();
  // A maximised window's own bounds fill the screen; the normal bounds keep the size it returns
  // to.
  const { x, y, width, height } = isMaximized || isFullScreen ? window.getNormalBounds() : window.getBounds();
  try {
    writeFileSync(statePath(), JSON.stringify({ x, y, width, height, isMaximized, isFullScreen }, null, 2));
  } catch (error) {
    console.warn('[Window state] Could not be saved:', error);
  }
}

export function attachWindowState(window: BrowserWindow, state: WindowState): void {
  // Either would show the window before it has anything to show.
  window.once('ready-to-show', () => {
    if (window.isDestroyed()) return;
    if (state.isMaximized) window.maximize();
    if (state.isFullScreen) window.setFullScreen(true);
  });

  let timer: NodeJS.Timeout | undefined;
  const save = () => saveState(window);
  const saveWhenStill = () => {
    // Dragging fires many events, so each restarts the wait and the file is written 500 ms after
    // the last.
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_DELAY_MS);
  };
  window.on('resize', saveWhenStill).on('move', saveWhenStill);
  window.on('maximize', save).on('unmaximize', save).on('enter-full-screen', save).on('leave-full-screen', save);
  // Saves at once, while the window can still be asked for its bounds; a timer that fires after it
  // is destroyed does nothing.
  window.on('close', save);
}
