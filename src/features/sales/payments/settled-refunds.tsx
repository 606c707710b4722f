/*
 * Merges two kinds of finished matter into one list of cards: refunds decided as cash or credit,
 * and double payments that were ended. Both are brought to the same fields, sorted together by
 * time and drawn without buttons. Cases still open are dropped on the way, so the caller may pass
 * its whole list.
 */
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import type { PaidTwiceCase } from '#services/sales/money-back/paid-twice.ts';
import type { DecidedRefund } from '#services/sales/money-back/waiting-refunds.ts';
import { IssueCard } from './issue-card.tsx';

/**
 * The four tables share the same two keys, the values of `closed.how`, so a title can be looked up
 * in whichever table `endsOf` picks.
 */
const ENDS = { came_back: 'Paid out twice, and came back', written_off: 'Paid out twice, and written off' };
const PACKED_ENDS = {
  came_back: 'Refunded, then packed, and paid again',
  written_off: 'Said to be missing and to be packed, and the refund left',
};

const ACCOUNT_ENDS = {
  came_back: 'Taken off the account, then packed, and charged again',
  written_off: 'Said to be missing and to be packed, and left off the account',
};

const CUSTOMER_ENDS = {
  came_back: 'Taken without being due, and given back',
  written_off: 'Noted as paid again by mistake',
};

/**
 * Tests the flags in the same order as `wordsOf` does for the open banners. Change both together,
 * or a case is described as one kind while open and as another once ended.
 */
const endsOf = ({ packed, onAccount, byCustomer }: PaidTwiceCase) =>
  byCustomer ? CUSTOMER_ENDS : onAccount ? ACCOUNT_ENDS : packed ? PACKED_ENDS : ENDS;

interface SettledRefundsProps {
  decided: readonly DecidedRefund[];
  cases: readonly PaidTwiceCase[];
  currency: string;
  timeZone: string;
}

/** What people decided here about refunds, the latest first. */
export function SettledRefunds({ decided, cases, currency, timeZone }: SettledRefundsProps) {
  const numberOf = useOrderNumbers([...decided, ...cases].map(({ saleId }) => saleId));
  // `at` is compared as text with `b` first, which puts the latest on top as long as the times
  // share one sortable format.
  const settled = [
    ...decided.map(({ way, ...refund }) => ({
      ...refund,
      title: way === 'cash' ? 'Refunded in cash' : 'Refunded as store credit',
    })),
    ...cases.flatMap((paid) => {
      // The id uses the case's own `at`, while the card is dated and sorted by `closed.at`, the
      // time it was ended.
      const { transactionId, closed, at } = paid;
      return closed ? [{ ...paid, id: transactionId + at, at: closed.at, title: endsOf(paid)[closed.how] }] : [];
    }),
  ].sort((a, b) => b.at.localeCompare(a.at));
  return settled.map(({ id, title, saleId, customerName, at, cents }) => (
    <IssueCard
      key={id}
      title={title}
      order={numberOf(saleId)}
      about={[customerName, formatStoreDateTime(at, timeZone)]}
      cents={cents}
      currency={currency}
    />
  ));
}
