/*
 * Lists the merchant's suppliers with search, summary figures and a detail panel for the selected
 * one. Once a merchant id is available, the list query feeds the record browser, which is told
 * here how to match, count and label the records. Creating and editing happen on other routes,
 * reached from the header button and from the panel. The row badge, the figures and the panel
 * share one test of whether a supplier is active.
 */
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { PageName } from '#features/shell/page-name.tsx';
import { phoneText } from '#lib/phone.ts';
import { dotted } from '#lib/values.ts';
import { type MerchantSupplier, SUPPLIER_TEXTS } from '#services/cloud/business/outlet-assets.ts';
import { suppliersQuery } from '#services/merchant/queries.ts';
import { Button, Card, KeyValueList, PageStats } from '#ui/index.ts';
import {
  MerchantGradientButton,
  MerchantStatusPill,
  RecordBrowser,
  RecordIdentity,
  WithMerchant,
} from '../kit/index.ts';
import { SUPPLIER_FIELDS } from './supplier-fields.tsx';

/**
 * An unset flag counts as active, the same reading that the supplier form uses.
 */
const isActive = (supplier: MerchantSupplier) => supplier.is_active !== false;

/**
 * Empty and missing contacts are dropped, so the search text gets no stray words such as "null".
 */
const contactsOf = ({ contact_name, contact_phone, contact_email }: MerchantSupplier) =>
  [contact_name, contact_phone, contact_email].filter(Boolean);

export const MerchantSuppliersScreen = () => <WithMerchant>{(id) => <SupplierList merchantId={id} />}</WithMerchant>;

function SupplierList({ merchantId }: { merchantId: string }) {
  // A search runs over the name and contacts joined by spaces and put in lower case, so `query`
  // has to be in lower case too. The phone is searched as stored, not as `phoneText` shows it. The
  // figures are counted from the records handed to `ribbon`, and "With contact" needs a phone or
  // an email: a contact name alone does not count. The count line reads "1 SUPPLIER" for one, and
  // "3 SUPPLIERS FOUND" for three while searching.
  return (
    <RecordBrowser
      of={useCloudQuery(suppliersQuery, { merchantId })}
      page={{
        eyebrow: 'Organisation',
        subtitle: (
          <>
            Create suppliers here, then assign them to outlets under{' '}
            <PageName of="/merchant/outlets">Outlet setup</PageName>.
          </>
        ),
        actions: (
          <MerchantGradientButton
            compact
            label="New"
            needsNetwork
            icon="add"
            iconPosition="start"
            onPress={() => router.push('/merchant/suppliers/new')}
          />
        ),
      }}
      searchPlaceholder="Search suppliers…"
      matches={(supplier, query) => [supplier.name, ...contactsOf(supplier)].join(' ').toLowerCase().includes(query)}
      ribbon={(found) => [
        { key: 'total', label: 'Suppliers', value: String(found.length), icon: 'cube-outline' },
        {
          key: 'contacts',
          label: 'With contact',
          value: String(found.filter((each) => each.contact_phone || each.contact_email).length),
          icon: 'call-outline',
        },
        {
          key: 'active',
          label: 'Active',
          value: String(found.filter(isActive).length),
          icon: 'checkmark-circle-outline',
        },
      ]}
      countLine={(count, searching) => `${count} SUPPLIER${count === 1 ? '' : 'S'}${searching ? ' FOUND' : ''}`}
      hint="Select a row for details"
      empty="No suppliers yet."
      rowOf={(supplier) => ({
        title: supplier.name,
        subtitle:
          dotted(supplier.contact_name, phoneText(supplier.contact_phone), supplier.contact_email) || 'No contacts',
        trailingBadge: isActive(supplier) ? undefined : 'OFF',
        badgeTone: 'danger',
      })}
      detailTitle="Supplier"
      emptyDetail={{
        icon: 'cube-outline',
        title: 'Select a supplier',
        description: 'Choose a row to view supplier contact details.',
      }}
    >
      {(supplier) => <SupplierDetailPanel supplier={supplier} />}
    </RecordBrowser>
  );
}

/**
 * Takes the supplier as the list query returned it and fetches nothing itself. The figures on top
 * say just whether there is an email; the address itself stands in the list beneath.
 */
function SupplierDetailPanel({ supplier }: { supplier: MerchantSupplier }) {
  const { id, name, contact_phone, contact_email } = supplier;
  const active = isActive(supplier);
  const status = active ? 'Active' : 'Off';
  // Passes the id under the name `supplierId`, which the form reads to choose editing over
  // creating.
  const edit = () => router.push({ pathname: '/merchant/suppliers/[supplierId]', params: { supplierId: id } });
  return (
    <>
      <RecordIdentity id={id} name={name} line={active ? 'Active vendor' : 'Inactive'}>
        <MerchantStatusPill label={status} tone={active ? 'success' : 'danger'} />
      </RecordIdentity>
      <PageStats
        even
        items={[
          { label: 'Status', value: status, tone: active ? undefined : 'danger' },
          { label: 'Phone', value: phoneText(contact_phone) || '—' },
          { label: 'Email', value: contact_email ? 'Yes' : 'No' },
        ]}
      />
      <Card>
        <KeyValueList
          items={SUPPLIER_TEXTS.map((text) => {
            // Labels come from the form's own field table, so both places name a field alike. Its
            // `type` also marks which text is a phone number to be formatted, and a dash stands
            // for an empty value.
            const { label, type } = SUPPLIER_FIELDS[text];
            return { label, value: (type === 'tel' ? phoneText(supplier[text]) : supplier[text]) || '—' };
          })}
        />
      </Card>
      <Button variant="secondary" icon="create-outline" title="Edit supplier" needsNetwork onPress={edit} />
    </>
  );
}
