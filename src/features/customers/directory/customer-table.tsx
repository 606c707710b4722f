/*
 * Lists customers either in columns or as cards, both fed by the same helpers for badge, place and
 * balance, so a rule changed in a helper holds for both. The set of covered ids is what marks the
 * viewer as a rep. For a rep, customers still to be claimed are shown differently: their balance
 * is withheld, and the gaps in their data are named beside the territory.
 */
import type { ReactNode } from 'react';
import { walkInSign } from '#features/shared/walk-in-sign.ts';
import { formatStoreDay } from '#lib/calendar/index.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import {
  CUSTOMER_COVER_BADGE,
  CUSTOMER_UNCLAIMED_BADGE,
  customerMissingDataLabels,
  territoryLabel,
} from '#services/customers/books/labels.ts';
import { isUnclaimedCustomer } from '#services/customers/books/scope.ts';
import { customerListStatusTone, SHOP_OWES } from '#services/customers/ledger/balance-words.ts';
import type { Customer } from '#services/customers/types.ts';
import {
  Avatar,
  type Column,
  DataTable,
  Icon,
  ListRow,
  Money,
  moneyFigure,
  Row,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import { getCustomerDisplayName, getCustomerEmployerLabel, getCustomerPartyBadge } from '../party-display.ts';

/**
 * The flag comes with the row and only adds the cloud sign next to the badge.
 */
type Listed = Customer & { has_pending_sync: boolean };

interface CustomerTableProps {
  rows: readonly Listed[];
  currencyCode: string;
  /** Given for a Sales Rep. */
  coveredIds?: ReadonlySet<string>;
  empty: ReactNode;
  onOpen(customer: Customer): void;
  onEndReached(): void;
}

export function CustomerTable({ rows, currencyCode, coveredIds, empty, onOpen, onEndReached }: CustomerTableProps) {
  /** A rep sees the account of a customer of the pool only after claiming them. */
  const isToClaim = (customer: Customer) =>
    coveredIds !== undefined && !coveredIds.has(customer.id) && isUnclaimedCustomer(customer);
  // The balance is withheld as 0, which the cell and the card both take as no amount. A customer
  // to claim who owes 5000 cents thus shows no figure at all.
  const balanceOf = (customer: Customer) => (isToClaim(customer) ? 0 : customer.credit_balance_cents);

  function badges(customer: Listed) {
    // The order is the ranking, since only the first label that applies is shown. A customer who
    // is both inactive and covered reads "Inactive".
    const label = [
      !customer.is_active && 'Inactive',
      coveredIds?.has(customer.id) && CUSTOMER_COVER_BADGE,
      isToClaim(customer) && CUSTOMER_UNCLAIMED_BADGE,
      getCustomerPartyBadge(customer),
    ].find(Boolean);
    return (
      <>
        {label && <StatusBadge label={label} />}
        {customer.has_pending_sync && (
          <Text tone="muted" role="img" aria-label="Waiting to sync" title="Waiting to sync">
            <Icon name="cloud-upload-outline" size={16} />
          </Text>
        )}
      </>
    );
  }

  // Others get their territory, and the employer only where the territory is null or undefined.
  const placeOf = (customer: Customer) =>
    isToClaim(customer)
      ? dotted(territoryLabel(customer), ...customerMissingDataLabels(customer))
      : (territoryLabel(customer) ?? getCustomerEmployerLabel(customer));

  // The common look of secondary cells. Null leaves the cell empty, which the columns below use on
  // purpose.
  const quiet = (text: string | null) => (
    <Text numeric tone="muted" lines={1}>
      {text}
    </Text>
  );

  // Built inside the component because the cells need the currency and the helpers above, which
  // depend on the covered ids.
  const columns: Column<Listed>[] = [
    {
      key: 'name',
      label: 'Customer',
      flex: 2,
      render: (customer) => (
        <Row>
          <Avatar name={customer.name} seed={customer.id} sign={walkInSign(customer.name)} size={36} />
          <Text weight="semiBold" lines={2}>
            {getCustomerDisplayName(customer)}
          </Text>
          {badges(customer)}
        </Row>
      ),
    },
    { key: 'phone', label: 'Phone', width: 168, render: ({ phone }) => quiet(phoneText(phone)) },
    { key: 'town', label: 'Town', flex: 1, hideBelow: 700, render: (customer) => quiet(placeOf(customer)) },
    {
      key: 'last',
      label: 'Last purchase',
      width: 136,
      hideBelow: 960,
      // The default customer gets an empty cell even if a purchase date is stored. Other customers
      // have one only when they have no date.
      render: ({ is_default, last_purchase_at }) =>
        quiet(is_default ? null : last_purchase_at && formatStoreDay(last_purchase_at)),
    },
    {
      key: 'balance',
      label: 'Owes',
      width: 168,
      align: 'right',
      // Above zero the customer owes, below zero the shop does. The amount is shown without its
      // sign, so -2500 appears as 2500 cents in the success tone with the credit line beneath. At
      // zero "Paid" would be misleading for a withheld balance, so that cell stays empty, as does
      // the default customer's.
      render(customer) {
        const cents = balanceOf(customer);
        if (cents === 0) return quiet(isToClaim(customer) || customer.is_default ? null : 'Paid');
        return (
          <>
            <Money
              cents={Math.abs(cents)}
              currency={currencyCode}
              weight="semiBold"
              tone={cents < 0 ? 'success' : undefined}
            />
            {cents < 0 && (
              <Text as="p" variant="xs" tone="success">
                Credit: {SHOP_OWES}
              </Text>
            )}
          </>
        );
      },
    },
  ];

  // At zero the spread of false adds no props and the note is false too, so the card carries no
  // figure. The subtitle falls back to the phone number with || because the place can be an empty
  // string as well as missing.
  function card(customer: Listed) {
    const cents = balanceOf(customer);
    return (
      <ListRow
        {...(cents !== 0 && moneyFigure(Math.abs(cents), currencyCode))}
        leading={<Avatar name={customer.name} seed={customer.id} sign={walkInSign(customer.name)} size={36} />}
        title={getCustomerDisplayName(customer)}
        titleBadge={badges(customer)}
        subtitle={placeOf(customer) || phoneText(customer.phone)}
        note={cents !== 0 && (cents > 0 ? 'Owes' : `Credit: ${SHOP_OWES}`)}
        noteTone={customerListStatusTone(cents)}
        onPress={() => onOpen(customer)}
      />
    );
  }

  // Table rows open a customer through onRowPress, while each card has its own handler; both end
  // in onOpen.
  return (
    <DataTable
      label="Customers"
      variant="list"
      rows={rows}
      columns={columns}
      empty={empty}
      onEndReached={onEndReached}
      renderCard={card}
      onRowPress={onOpen}
    />
  );
}
