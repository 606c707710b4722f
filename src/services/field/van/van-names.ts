// How a Van Inventory is shown. Older ones were named "Field stock …" or "Bag …" and have long codes.
import { dotted, firstText } from '#lib/values.ts';
import { jobLabel } from '#services/auth/permissions/jobs.ts';
import type { FieldStockRow } from '#services/inventory/field-stock-api.ts';

/**
 * The old word must be followed by a separator, a space or the end, so "Bag 12" counts as old but
 * "Bagshot" does not.
 */
const OLD_NAME = /^(?:field ?stock|bag)(?:\s*[·•|–—-]\s*|\s+|$)/i;
const OLD_CODE = /^(?:field-stock|agent-bag)[-_]?/i;

export interface VanInventoryCard {
  title: string;
  slug: string | null;
  meta: string;
  status: 'In use' | 'Unassigned';
  statusKind: 'in_use' | 'unassigned';
  canDelete: boolean;
}

export function displayVanInventoryName(name?: string | null): string {
  const text = name?.trim() ?? '';
  if (text && !OLD_NAME.test(text)) return text;
  // "Bag · North" leaves "North" to stand after 'Inventory'. An empty name or a bare "Bag" leaves
  // an empty string.
  return dotted('Inventory', text.replace(OLD_NAME, ''));
}

export function displayVanInventorySlug(code?: string | null): string | null {
  const text = firstText(code);
  if (!text) return null;
  if (/^van-[a-z\d]{6,7}$/i.test(text)) return text.toLowerCase();
  if (!OLD_CODE.test(text)) return text;
  // "agent-bag-1a2b3c4d" becomes "1a2b3c4d", of which the last seven characters give
  // "van-a2b3c4d". Codes of neither pattern were returned unchanged above.
  const letters = text.replace(OLD_CODE, '').replace(/[^a-z\d]/gi, '');
  return `van-${letters.slice(-7).toLowerCase()}`;
}

export const vanInventoryCountsLabel = (row: FieldStockRow): string =>
  `${row.sku_count} SKUs / ${row.unit_count} units`;

export function vanInventoryRosterCard(row: FieldStockRow): VanInventoryCard {
  const counts = vanInventoryCountsLabel(row);
  const slug = displayVanInventorySlug(row.code);
  if (!row.assigned_user_id) {
    // Both must be exactly zero, so a count below zero blocks deletion too. A van with a rep can't
    // be deleted whatever it holds.
    const canDelete = row.sku_count === 0 && row.unit_count === 0;
    return { title: 'Inventory', slug, meta: counts, status: 'Unassigned', statusKind: 'unassigned', canDelete };
  }
  // The job is named only when it is not the usual 'agent'.
  const job = row.assignee_role && row.assignee_role !== 'agent' && jobLabel(row.assignee_role);
  const meta = dotted(firstText(row.assignee_name) ?? 'Assigned', job, counts);
  return {
    title: displayVanInventoryName(row.name),
    slug,
    meta,
    status: 'In use',
    statusKind: 'in_use',
    canDelete: false,
  };
}

/**
 * Built by the same function as the card's slug, so the manager types what the card shows; a van
 * without a code asks for DELETE.
 */
export const vanInventoryDeleteConfirmPhrase = (row: Pick<FieldStockRow, 'code'>): string =>
  displayVanInventorySlug(row.code) ?? 'DELETE';

/**
 * Case and outer spaces are ignored.
 */
export const vanInventoryDeleteConfirmMatches = (typed: string, phrase: string): boolean =>
  typed.trim().toLowerCase() === phrase.trim().toLowerCase();
