/*
 * Lays out what is known about a customer: spending figures, partner group, contact, account
 * facts, shelf photos and notes. DetailsTab works from the profile it is given, while the partner
 * line runs a local query of its own. Two conditions shape the page: the normal mode is needed for
 * money figures, credit terms and photos, and a walk-in loses the figures, sales rep and last
 * purchase. Editing is left to the parent through onEdit, and without that callback there is no
 * Edit button.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { CustomerShelfPhotos } from '#features/field/photos/recent-photos.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { formatStoreDay } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { phoneText } from '#lib/phone.ts';
import { dotted, errorMessage, firstText } from '#lib/values.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import { router } from '#platform/navigation.ts';
import { openSecureAddress } from '#platform/open-address.ts';
import { type CustomerProfile, readPartnerGroup } from '#services/customers/account/profile.ts';
import { bookColumn } from '#services/customers/book-columns.ts';
import { CONTACT_TEXTS } from '#services/customers/customer-texts.ts';
import {
  customerGoogleMapsUrl,
  customerMapsAccessibilityLabel,
  formatCustomerPinLabel,
  optionalCustomerCoordinates,
} from '#services/customers/form/pin.ts';
import { getDepartmentLabel } from '#services/customers/institutions.ts';
import {
  Button,
  Card,
  Icon,
  KeyValueList,
  LinkButton,
  ListRow,
  PageStats,
  Section,
  showErrorToast,
  Text,
} from '#ui/index.ts';
import { customerProfileStatItems } from '../crm-stats.ts';
import { getCustomerEmployerLabel, getCustomerPartyBadge } from '../party-display.ts';

/**
 * Joins the business type and its owner. A missing or blank owner contributes no "Owner:" part, so
 * the line is then just the type.
 */
const businessOwnerLine = (first: string | null, owner: string | null): string =>
  dotted(firstText(first), firstText(owner) && `Owner: ${owner?.trim()}`);

/**
 * Shows the partner group the customer belongs to, or nothing while the read is pending or finds
 * none. The line is visible to everyone, but only canOpen makes it pressable.
 */
function CustomerPartnerGroupLine({
  customerId,
  storeId,
  canOpen,
}: {
  customerId: string;
  storeId: string;
  canOpen: boolean;
}) {
  const { data: group } = useLocalQuery((db) => readPartnerGroup(storeId, customerId, db), [storeId, customerId], {
    once: true,
  });
  if (!group) return null;
  // Called only from the rendered row, which exists only once group is loaded, so group.partnerId
  // can be read here.
  const open = () => router.push({ pathname: '/partners/[id]', params: { id: group.partnerId } });
  return (
    <ListRow
      variant="card"
      leading={<Icon name="people-outline" />}
      title={`Partner · ${group.partnerName}`}
      {...(canOpen && { showChevron: true, accessibilityLabel: `Open partner ${group.partnerName}`, onPress: open })}
    />
  );
}

/**
 * The pin's label is both the link text and the source of the spoken label, so the two agree.
 */
function MapLink({ pin }: { pin: Coordinates }) {
  const text = formatCustomerPinLabel(pin);
  // Opening the address can fail, and the catch turns that into a toast instead of an unhandled
  // rejection.
  const open = () =>
    openSecureAddress(customerGoogleMapsUrl(pin)).catch((error) => showErrorToast(errorMessage(error)));
  return (
    <LinkButton aria-label={customerMapsAccessibilityLabel(text)} onPress={open}>
      {text}
    </LinkButton>
  );
}

interface DetailsTabProps {
  profile: CustomerProfile;
  currencyCode: string;
  onEdit?(): void;
}

/**
 * Rows are listed unconditionally where their value may simply be missing, and made false where
 * they must not appear at all, as with the sales rep of a walk-in.
 */
export function DetailsTab({ profile, currencyCode, onEdit }: DetailsTabProps) {
  const { customer, business, cover } = profile;
  const { can } = usePermission();
  // The result is tested for truthiness below: with a pin the Location row holds a map link,
  // otherwise it reads "Not pinned".
  const pin = optionalCustomerCoordinates(customer.latitude, customer.longitude);
  // Any other mode, such as unclaimed_cleanup, hides purchases, balance, credit limit, payment
  // terms and shelf photos. Contact and the remaining account facts stay visible.
  const showsMoney = profile.mode === 'normal';
  // A sale to a walk-in names no customer, so what was counted of them says nothing.
  const isWalkIn = Boolean(customer.is_default);
  // Outside the normal mode, or for a customer who is not a business, this destructures an empty
  // object and both values become null. The rows below compare with null rather than test for
  // truthiness, so a limit of 0 is still shown as a zero amount and 0 terms as "0 days".
  const { limitCents = null, termsDays = null } = (showsMoney && business) || {};
  // Computed on every render but shown only for a customer who is not a walk-in, in the normal
  // mode.
  const figures = customerProfileStatItems({
    purchasesCents: customer.total_purchases_cents,
    creditBalanceCents: customer.credit_balance_cents,
    visits: customer.total_visits,
    currency: currencyCode,
  });
  const edit = onEdit && <Button size="sm" variant="secondary" icon="create-outline" title="Edit" onPress={onEdit} />;
  return (
    <>
      {showsMoney && !isWalkIn && <PageStats items={figures} />}
      <CustomerPartnerGroupLine
        customerId={customer.id}
        storeId={customer.store_id}
        canOpen={can('partners', 'read')}
      />
      <Section title="Contact" action={edit}>
        <Card>
          <KeyValueList
            items={[
              { label: 'Phone', value: phoneText(customer.phone) || '—' },
              ...CONTACT_TEXTS.map((column) => ({
                label: bookColumn(column).header,
                value: phoneText(customer[column]),
              })),
              { label: 'Location', value: pin ? <MapLink pin={pin} /> : 'Not pinned' },
            ]}
          />
        </Card>
      </Section>
      <Section title="Account">
        <Card>
          <KeyValueList
            items={[
              business
                ? { label: 'Kind', value: businessOwnerLine(business.type ?? 'Business', business.ownerName) }
                : { label: 'Kind', value: getCustomerPartyBadge(customer) ?? 'Person' },
              { label: 'Business client', value: customer.institution_name },
              { label: 'Employer', value: getCustomerEmployerLabel(customer) },
              {
                label: getDepartmentLabel({ is_branch: customer.institution_is_branch }),
                value: customer.department_name,
              },
              limitCents !== null && { label: 'Credit limit', value: formatCurrency(limitCents, currencyCode) },
              termsDays !== null && { label: 'Payment terms', value: `${termsDays} days` },
              !isWalkIn && { label: 'Sales Rep', value: profile.repName },
              { label: 'Covered by', value: cover?.repName },
              !isWalkIn && {
                label: 'Last purchase',
                value: customer.last_purchase_at && formatStoreDay(customer.last_purchase_at),
              },
              { label: 'Customer since', value: formatStoreDay(customer.created_at) || '—' },
            ]}
          />
        </Card>
      </Section>
      {showsMoney && <CustomerShelfPhotos customerId={customer.id} onlyIfAny />}
      {customer.notes && (
        <Section title="Notes">
          <Card>
            <Text as="p" style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
              {customer.notes}
            </Text>
          </Card>
        </Section>
      )}
    </>
  );
}
