/*
 * Draws one customer as a row of the search results. The name, details and balance are worked out
 * first and used twice, for the visible row and for its accessibility label, so the two can't
 * drift apart.
 */
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import { customerBalancePillLabel, customerListStatusTone } from '#services/customers/ledger/balance-words.ts';
import type { Customer } from '#services/customers/types.ts';
import { Avatar, IconDisc, KeyHint, ListRow, StatusBadge, Text } from '#ui/index.ts';
import styles from './customer-quick-select.module.css';
import {
  getCustomerDepartmentLabel,
  getCustomerDisplayName,
  getCustomerEmployerLabel,
  isInstitutionParty,
} from './party-display.ts';

interface CustomerRowProps {
  customer: Customer;
  currencyCode: string;
  isCurrent: boolean;
  /** Enter in the search field chooses this one. */
  isFirstMatch: boolean;
  onPress(): void;
}

function Emblem({ customer, isCurrent }: Pick<CustomerRowProps, 'customer' | 'isCurrent'>) {
  // The first match wins, so a default customer who is also an institution gets the walking
  // figure. The checkmark of the current customer then replaces either, and whoever has no icon
  // gets an avatar.
  const standing = customer.is_default ? 'walk-outline' : isInstitutionParty(customer) && 'business-outline';
  const icon = isCurrent ? 'checkmark' : standing;
  if (!icon) return <Avatar name={customer.name} seed={customer.id} />;
  return <IconDisc icon={icon} className={isCurrent ? styles.current : undefined} />;
}

export function CustomerRow({ customer, currencyCode, isCurrent, isFirstMatch, onPress }: CustomerRowProps) {
  const name = getCustomerDisplayName(customer);
  const isInstitution = isInstitutionParty(customer);
  // Same order as in the emblem: the default customer is labelled as such even when it is an
  // institution.
  const badge = customer.is_default ? 'Default' : isInstitution && 'Institution';
  // An institution is listed without its phone number, which leaves the employer and department
  // labels to describe it.
  const details = dotted(
    !isInstitution && phoneText(customer.phone),
    getCustomerEmployerLabel(customer),
    getCustomerDepartmentLabel(customer),
  );
  const cents = customer.credit_balance_cents;
  // At zero this is false, which drops the balance from the row and, through the filter, from the
  // accessibility label. Any other amount goes on with its sign, for -300 and 300 need different
  // words.
  const balance = cents !== 0 && customerBalancePillLabel(cents, currencyCode);
  return (
    <ListRow
      dense
      className={styles.row}
      leading={<Emblem customer={customer} isCurrent={isCurrent} />}
      title={name}
      titleBadge={
        <>
          {badge && <StatusBadge label={badge} />}
          {isFirstMatch && <KeyHint>Enter</KeyHint>}
        </>
      }
      subtitle={details}
      middle={
        balance && (
          <Text numeric variant="sm" tone={customerListStatusTone(cents)} className={styles.balance}>
            {balance}
          </Text>
        )
      }
      accessibilityLabel={[name, details, balance].filter(Boolean).join(', ')}
      selected={isCurrent}
      onPress={onPress}
    />
  );
}
