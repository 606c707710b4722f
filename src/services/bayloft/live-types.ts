import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import type { BayloftSnapshot, PlaceQty } from './model.ts';

export interface BayloftLiveContext {
  storeId: string;
  merchantId: string | null;
  actorUserId: string | null;
  actorName: string;
  can: PermissionCheck;
}

export interface BayloftRefusal {
  ok: false;
  reason: string;
  /** What was created before the command stopped. */
  id?: string;
  stage?: 'floor' | 'warehouse' | 'create' | 'receive' | 'ship';
}

export type BayloftSaveResult = { ok: true; id: string; status?: string } | BayloftRefusal;

export interface CommandOutcome {
  result: BayloftSaveResult;
  snapshot?: BayloftSnapshot;
}

/**
 * How far the saves of one document came, by what each consignment or transfer held. The screen keeps one for as
 * long as its lines, so that a second press goes on where the first stopped and moves nothing twice.
 */
export type SaveProgress = Map<string, SavedStep>;

export interface SavedStep {
  id: string;
  done?: 'shipped' | 'received' | 'cancelled';
}

export interface OpeningInput {
  productId: string;
  lines: readonly { placeId: string; uomId: string; qty: number }[];
}

export interface BulkOpeningRow {
  productId: string;
  qtyByPlace: PlaceQty;
}

export interface InputLine {
  productId: string;
  uomId?: string;
  /** In that unit. */
  qty: number;
}

export interface PaperInput {
  /** The same at each try, and on no other paper: a creation whose answer was lost is not made twice. */
  key?: string;
  progress: SaveProgress;
}

export interface ReceiveInput extends PaperInput {
  lines: readonly (InputLine & { supplierId: string; placeId: string; unitCostGhs?: number | null })[];
  referenceNumber?: string;
  receivedAt?: string;
}

export interface TransferInput extends PaperInput {
  fromPlaceId: string;
  toPlaceId: string;
  lines: readonly InputLine[];
}

export interface ReturnInput {
  returnKind: 'customer' | 'supplier';
  party: string;
  placeId: string;
  actor: string;
  lines: readonly InputLine[];
}

export interface CountDraft {
  /** The same at each try. */
  id?: string;
  placeId: string;
  countedBy: string;
  /** Base units, by product. */
  counted: Record<string, number>;
  /** When each was typed: now, if it is missing. Null for what was left at the record, which it follows. */
  countedAt?: Record<string, string | null>;
  /** As of when each of those has shown the record at first. */
  heardAt?: Record<string, string>;
  /** The lines that the cloud has confirmed, as they were typed then. */
  posted?: Set<string>;
}

export type BayloftLiveCommand =
  | { kind: 'opening'; input: OpeningInput }
  | { kind: 'bulkOpening'; input: readonly BulkOpeningRow[] }
  | { kind: 'receive'; input: ReceiveInput }
  | { kind: 'transfer'; input: TransferInput }
  | { kind: 'count'; draft: CountDraft; postedBy: string };
