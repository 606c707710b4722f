/*
 * Decides what a right click offers and shows it at the pointer. The choice is kept apart from the
 * window, so it can be tested with plain objects.
 */
import { type BrowserWindow, type EditFlags, Menu, type MenuItemConstructorOptions } from 'electron';

interface RightClick {
  isEditable: boolean;
  selectionText: string;
  editFlags: Partial<EditFlags>;
}

/** Clipboard commands where they make sense, and no menu anywhere else on the sales floor. */
export function buildContextMenuTemplate(click: RightClick): MenuItemConstructorOptions[] {
  const { canCut, canCopy, canPaste, canSelectAll } = click.editFlags;
  // An editable field gets the full list, with unusable commands greyed out instead of left out. A
  // missing flag counts as not allowed.
  if (click.isEditable) {
    return [
      { role: 'cut', enabled: Boolean(canCut) },
      { role: 'copy', enabled: Boolean(canCopy) },
      { role: 'paste', enabled: Boolean(canPaste) },
      { type: 'separator' },
      { role: 'selectAll', enabled: Boolean(canSelectAll) },
    ];
  }
  // Here a missing `canCopy` counts as allowed and just an explicit false blocks it. Without
  // selected text there is nothing to copy, whatever the flag says.
  return click.selectionText && canCopy !== false ? [{ role: 'copy', enabled: true }] : [];
}

export function attachContextMenu(window: BrowserWindow): void {
  window.webContents.on('context-menu', (_event, click) => {
    const template = buildContextMenuTemplate(click);
    if (template.length === 0 || window.isDestroyed()) return;
    Menu.buildFromTemplate(template).popup({ window, x: click.x, y: click.y });
  });
}
