/*
 * Joins each stock row with its display card once, so that filtering, searching, labels and badge
 * tone all read the same derived title, slug and status.
 */
import { dotted, firstText } from '#lib/values.ts';
import { type VanInventoryCard, vanInventoryRosterCard } from '#services/field/van/van-names.ts';
import type { FieldStockRow } from '#services/inventory/field-stock-api.ts';
import { ALL, type ListModel } from '../list-page/list-model.ts';

export type VanRow = FieldStockRow & { card: VanInventoryCard };

export const withVanInventoryCard = (row: FieldStockRow): VanRow => ({ ...row, card: vanInventoryRosterCard(row) });

export const VAN_INVENTORY_MODEL = {
  chips: [
    { id: ALL, label: 'Van Inventory' },
    { id: 'in_use', label: 'In use' },
    { id: 'unassigned', label: 'Unassigned' },
  ],
  // Compared with the chip ids above, so the card's status kinds and those ids must be spelled
  // alike.
  chipOf: (row) => row.card.statusKind,
  searchTexts: ({ card, ...row }) => [card.title, card.slug, card.meta, row.name, row.code, row.assignee_name],
} satisfies ListModel<VanRow>;

/**
 * A row with a user id but no usable name reads 'Assigned'; only a missing id reads 'Unassigned'.
 */
export const vanInventoryAssigneeLabel = (row: VanRow): string =>
  row.assigned_user_id ? (firstText(row.assignee_name) ?? 'Assigned') : 'Unassigned';

export const vanInventoryStatusBadgeTone = ({ card }: VanRow) => (card.statusKind === 'in_use' ? 'warning' : 'neutral');

export const vanTitleWithSlug = ({ card }: VanRow): string => dotted(card.title, card.slug);
