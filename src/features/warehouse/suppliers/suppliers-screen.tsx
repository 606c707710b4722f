/*
 * Lists the vendors of the current outlet, with search, email filter chips and a pane of contact
 * details. Records from the cloud query become display rows, then pass through the search and
 * after that through the chosen chip. The chip counts are taken between those two steps. A
 * selection lasts only as long as its row is among the rows shown.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useScopeOutletId } from '#features/inventory/scope/use-location-scope.ts';
import { Chips } from '#features/shared/chips.tsx';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { Redirect } from '#features/shell/navigation.tsx';
import { mayOpen } from '#features/shell/routing/pages.ts';
import { phoneText } from '#lib/phone.ts';
import { outletSuppliersQuery } from '#services/warehouse/queries.ts';
import {
  Button,
  Card,
  DetailPane,
  EmptyState,
  KeyValueList,
  Row,
  StatusBadge,
  Text,
  useMasterDetailSplit,
} from '#ui/index.ts';
import { addSupplier, NEW_SUPPLIER_PATH, newSupplierHref } from '../create-links.ts';
import { RecordHeading, RecordsPage } from '../records-page.tsx';
import { countLine } from '../wording.ts';
import {
  filterSuppliersByKpi,
  filterSuppliersBySearch,
  SUPPLIERS_KPI_CHIPS,
  type SupplierRow,
  supplierRowOf,
  supplierRowSubtitle,
  suppliersKpiChipLabel,
} from './supplier-rows.ts';

const SUPPLIERS_SEARCH_PLACEHOLDER = 'Search suppliers...';
const SUPPLIERS_EMPTY_COPY = 'No suppliers found.';
const SUPPLIERS_SYNC_MESSAGE = 'Suppliers reflect local vendor records.';
const SUPPLIERS_ROLODEX_HINT = 'Choosing a supplier here does not change stock.';

/**
 * Opening this component renders nothing of its own and sends the user on to the address for a new
 * supplier.
 */
export const CreateSupplierRedirect = () => <Redirect href={newSupplierHref()} />;

export function WarehouseSuppliersScreen() {
  const suppliers = useCloudQuery(outletSuppliersQuery, { storeId: useScopeOutletId() ?? '' });
  const { can } = usePermission();
  const split = useMasterDetailSplit();
  const [search, setSearch] = useState('');
  const [chip, setChip] = useState('all');
  const [selectedId, select] = useState<string>();
  // Kept apart from the final rows because the chips count from it. If a search leaves 5
  // suppliers, 3 of them with an email, the chips read 5, 3 and 2 whichever chip is chosen.
  const searched = filterSuppliersBySearch(suppliers.data?.map(supplierRowOf) ?? [], search);
  const rows = filterSuppliersByKpi(searched, chip);
  // Looked up in the filtered rows, so a supplier that the search or the chip hides has no detail
  // either.
  const selected = rows.find(({ id }) => id === selectedId);
  // Setting state during render makes React render again at once, before the children are drawn
  // with a stale selection. The condition prevents a loop: the next pass has no selected id.
  // Without this, a hidden supplier would open again by itself when the filter is lifted.
  if (selectedId && !selected) select(undefined);

  // The button for a new supplier follows the same check of rights as the page it leads to. The
  // detail gets a way back only where the layout is not split, since the list is then not beside
  // it.
  return (
    <RecordsPage
      subtitle="Vendors"
      actions={
        mayOpen(NEW_SUPPLIER_PATH, can) && (
          <Button size="chrome" icon="add" title="New" needsNetwork onPress={addSupplier} />
        )
      }
      of={suppliers}
      search={{ value: search, onChange: setSearch, placeholder: SUPPLIERS_SEARCH_PLACEHOLDER }}
      summary={
        <Chips
          label="Supplier metrics"
          options={SUPPLIERS_KPI_CHIPS.map(({ id, label }) => ({
            id,
            label: suppliersKpiChipLabel(label, filterSuppliersByKpi(searched, id).length),
          }))}
          value={chip}
          onChange={setChip}
        />
      }
      syncMessage={SUPPLIERS_SYNC_MESSAGE}
      countLine={countLine(rows.length, 'SUPPLIER', search)}
      loadingText="Loading suppliers…"
      rows={rows}
      empty={<EmptyState icon="people-outline" title={SUPPLIERS_EMPTY_COPY} />}
      rowOf={(row) => ({ title: row.name, subtitle: supplierRowSubtitle(row), showChevron: true })}
      selectedId={selectedId}
      onSelect={(item) => select(item?.id)}
      detail={
        selected && <SupplierDetailPane supplier={selected} onBack={split ? undefined : () => select(undefined)} />
      }
      emptyDetail={{
        title: 'Select a supplier',
        description: 'Choose a row to view contact details for inbound receiving.',
      }}
    />
  );
}

/**
 * Reads the prepared row and not the raw record, so missing contact details arrive here as the
 * placeholder text. Without a back handler the row with the button is left out.
 */
const SupplierDetailPane = ({ supplier, onBack }: { supplier: SupplierRow; onBack?(): void }) => (
  <DetailPane>
    {onBack && (
      <Row>
        <Button
          variant="ghost"
          icon="arrow-back"
          title="Suppliers"
          aria-label="Back to suppliers list"
          onPress={onBack}
        />
      </Row>
    )}
    <RecordHeading title={supplier.name} subtitle="Supplier">
      <StatusBadge label="Vendor" showDot />
    </RecordHeading>
    <Card>
      <KeyValueList
        items={[
          { label: 'Contact', value: supplier.contactName },
          { label: 'Phone', value: phoneText(supplier.phone) },
          { label: 'Email', value: supplier.email },
        ]}
      />
    </Card>
    <Text as="p" variant="sm" tone="muted">
      {SUPPLIERS_ROLODEX_HINT}
    </Text>
  </DetailPane>
);
