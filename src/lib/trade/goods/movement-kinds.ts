import { wordGroup } from '../word-group.ts';

/** Each kind of stock movement by its stored word, and whether the goods that it takes away are lost to the shop. */
const MOVEMENT_KINDS = {
  sale: { isLoss: false },
  restock: { isLoss: false },
  received: { isLoss: false },
  damage: { isLoss: true },
  loss: { isLoss: true },
  correction: { isLoss: true },
  manual: { isLoss: true },
  return: { isLoss: false },
  transfer: { isLoss: false },
  consignment: { isLoss: false },
} as const;

export type MovementKind = keyof typeof MOVEMENT_KINDS;

export type LossKind = {
  [Kind in MovementKind]: (typeof MOVEMENT_KINDS)[Kind]['isLoss'] extends true ? Kind : never;
}[MovementKind];

export const MOVEMENT_WORDS = Object.keys(MOVEMENT_KINDS) as MovementKind[];

export const LOSSES = wordGroup(
  ...Object.entries(MOVEMENT_KINDS).flatMap(([kind, { isLoss }]) => (isLoss ? kind : [])),
);

/** As what a movement names a sale or a return, whose goods it moves. */
export const OF_SALE = wordGroup('sale', 'return', 'void');
