// The machine around the windows. Chromium offers none of it, so it is kept here, shown on the terminal, and
// worked by tests through `controls.ts`.
import { EventEmitter } from 'node:events';
import { statSync } from 'node:fs';
import type { MenuItemConstructorOptions, MessageBoxOptions, Rectangle } from 'electron';
import { settings } from './settings.ts';

export const powerMonitor = new EventEmitter();

/**
 * Looks at the size alone: a file of 0 bytes is empty, and a missing file makes `statSync` throw.
 */
export const nativeImage = { createFromPath: (path: string) => ({ isEmpty: () => statSync(path).size === 0 }) };

/**
 * The work area is the whole display, with nothing taken off for a taskbar.
 */
const display = (id: number, bounds: Rectangle) => ({ id, bounds, workArea: bounds });

class Screen extends EventEmitter {
  readonly #primary = display(0, { x: 0, y: 0, width: 1920, height: 1080 });
  #others: ReturnType<typeof display>[] = [];

  getPrimaryDisplay = () => this.#primary;
  getAllDisplays = () => [this.#primary, ...this.#others];

  setOtherDisplays(others: Rectangle[]): void {
    const added = others.length - this.#others.length;
    // Stored before the event, so that listeners who ask for all displays get the new ones. Ids
    // follow the position, from 1, as the primary display has 0.
    this.#others = others.map((bounds, index) => display(index + 1, bounds));
    // Only the count decides: going from one to two emits 'display-added', from two to none a
    // single 'display-removed', and an equal number counts as changed metrics.
    if (added === 0) this.emit('display-metrics-changed');
    else this.emit(added > 0 ? 'display-added' : 'display-removed');
  }
}

export const screen = new Screen();

/** The addresses and files that were handed to other programs. */
export const handedOver: string[] = [];

function handOver(what: string): void {
  handedOver.push(what);
  console.info(`[Stand-in] Open ${what}`);
}

export const shell = { openExternal: async (url: string) => handOver(url), showItemInFolder: handOver };

/**
 * Boxes wait here, oldest first, and the host's promise stays pending until `answer` is called.
 */
export const openBoxes: { options: MessageBoxOptions; answer(response: number): void }[] = [];

export const dialog = {
  showErrorBox: (title: string, content: string) => console.error(`[Stand-in] ${title}: ${content}`),

  /** With nobody at the controls, a box is dismissed at once. */
  showMessageBox(_window: unknown, options: MessageBoxOptions): Promise<{ response: number }> {
    console.info(`[Stand-in] ${options.title}: ${options.message} ${options.detail ?? ''}`);
    return new Promise((resolve) => {
      const answer = (response: number) => resolve({ response });
      // Dismissing means answering `cancelId`: a serial port chooser with two ports passes 2 and
      // so gets its Cancel.
      if (settings.isControlled) openBoxes.push({ options, answer });
      else answer(options.cancelId ?? 0);
    });
  },
};

export class Menu {
  static application: Menu | null = null;
  static buildFromTemplate = (template: MenuItemConstructorOptions[]) => new Menu(template);
  static setApplicationMenu(menu: Menu): void {
    Menu.application = menu;
  }

  readonly #items: MenuItemConstructorOptions[];

  constructor(template: MenuItemConstructorOptions[]) {
    // Opens up one level: File with Print and Quit becomes just those two. An item without a
    // submenu array stays as it is, and menus nested deeper can't be chosen from.
    this.#items = template.flatMap((item) => (Array.isArray(item.submenu) ? item.submenu : item));
  }

  choose(label: string): void {
    // Disabled items are passed over, and `enabled` left out counts as enabled. Among equal labels
    // the first one wins.
    const item = this.#items.find((candidate) => candidate.label === label && candidate.enabled !== false);
    if (!item?.click) throw new Error(`The menu offers no "${label}".`);
    // The handler gets no arguments, so it can't count on a menu item or a window.
    Reflect.apply(item.click, undefined, []);
  }
}
