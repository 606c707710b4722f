import { wordGroup } from '../word-group.ts';

/** Of a sale's `store_funds_status`: no provider holds its money. With any other word some of it is still to come. */
export const FUNDS_SETTLED = wordGroup('received', 'not_received', 'reversed');
