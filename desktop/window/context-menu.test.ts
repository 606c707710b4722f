/*
 * Checks which entries a right click gives, and which of them can be used, for editable fields and
 * for plain text.
 */
import { expect, test, vi } from 'vitest';
import { buildContextMenuTemplate } from './context-menu.ts';

// The template builder uses nothing from Electron, so an empty module will do.
vi.mock('electron', () => ({}));

test.each([
  [true, '', { canPaste: true, canSelectAll: true }, 5, ['paste', 'selectAll']],
  [false, 'ORD-123', {}, 1, ['copy']],
  [false, 'ORD-123', { canCopy: false }, 0, []],
  [false, '', { canCopy: true }, 0, []],
])('editable %s, selection "%s", %o', (isEditable, selectionText, editFlags, shown, enabled) => {
  const items = buildContextMenuTemplate({ isEditable, selectionText, editFlags });
  expect(items).toHaveLength(shown);
  // Filtering by `enabled` also drops the separator, so five shown entries can leave just two
  // roles.
  expect(items.filter((item) => item.enabled).map((item) => item.role)).toEqual(enabled);
});
