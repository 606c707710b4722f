// Offered to callers to come: how a cheque reads in a customer's list, and where collections are.
import { statusWord } from '#lib/values.ts';
import { COLLECTIONS_ROUTES } from '../shell/chrome/retail-menu.ts';
import { chequeQueueStatusTone } from './collections/cheque-format.ts';

export const chequeTrailingTone = (status: string | null | undefined) =>
  statusWord(status) === 'cleared' ? 'success' : chequeQueueStatusTone(status);

export const CHEQUES_ROUTE = COLLECTIONS_ROUTES.cheques;

export const COLLECTIONS_DEBTS_ROUTE = COLLECTIONS_ROUTES.debts;

export { chequeRowSubtitle } from './collections/cheque-format.ts';
