/*
 * Draws the wizard's catalog, products, warehouse and operations steps. Choices go into the draft
 * through onChange for form fields and setLists for lists, and take effect when the outlet is
 * saved. The exception is a new catalog, which is created in the cloud at once and then selected
 * in the draft. Records that need a screen of their own are made elsewhere, with a way back to the
 * wizard, and the user's permissions decide which of these buttons appear.
 */
import { type ReactNode, useState } from 'react';
import { addProductMasterHref } from '#features/catalog/catalog-links.ts';
import { AddByName } from '#features/shared/add-by-name.tsx';
import type { CloudResult } from '#features/shared/use-cloud-query.ts';
import { useCloudWrite } from '#features/shared/use-cloud-write.ts';
import { useNextEntry } from '#features/shared/use-next-entry.ts';
import { router } from '#features/shell/navigation.tsx';
import { dotted, errorMessage, toggled } from '#lib/values.ts';
import type { PermissionCheck } from '#services/auth/permissions/role-table.ts';
import { createMerchantCatalog } from '#services/cloud/business/catalogs.ts';
import { type OutletKey, outletConfigQuery } from '#services/merchant/outlet-config/queries.ts';
import {
  type CatalogOption,
  sharedBindingNote,
  wizardCatalogChoices,
} from '#services/merchant/outlet-wizard/options.ts';
import { productSampleLine, shippingSummary } from '#services/merchant/outlet-wizard/review.ts';
import { outletWizardReturnHref } from '#services/merchant/outlet-wizard/steps.ts';
import {
  Banner,
  Button,
  Card,
  Checkbox,
  Radio,
  Row,
  Section,
  Spinner,
  Stack,
  StatusBadge,
  Switch,
  showErrorToast,
  Text,
} from '#ui/index.ts';
import { useCatalogCounts } from '../catalog/use-catalog-counts.ts';
import { AssignedStoresDisclosure, Hint, IfLoaded, type Sources } from '../pieces.tsx';
import { OptionSwitches, TILL_TENDERS_HINT } from '../sections/payments.tsx';
import { DeliveryFields } from '../sections/shipping.tsx';
import type { OutletDraft } from '../use-outlet-draft.ts';

interface StepProps {
  outlet: OutletKey;
  draft: OutletDraft;
  sources: Sources;
  can: PermissionCheck;
}

interface AssetCardProps {
  /**
   * Radio where one asset can be chosen, Checkbox where several can. The type requires both to
   * accept the same props.
   */
  Control: typeof Radio;
  asset: { name: string; assignedStoreNames: string[] };
  /**
   * Null and empty entries are dropped, so callers can pass optional details unchecked.
   */
  lines: (string | null)[];
  chosen: boolean;
  pill: string | false;
  onPress(): void;
  /**
   * Shown only while the asset is chosen.
   */
  note?: ReactNode;
}

/**
 * The lines are joined with line breaks, and the pre-line style keeps those breaks on screen.
 * Given an address and a null detail, the hint is just the address, with no blank line after it.
 */
function AssetCard({ Control, asset, lines, chosen, pill, onPress, note }: AssetCardProps) {
  return (
    <Card selected={chosen}>
      <Stack gap="sm">
        <Row justify="space-between" align="flex-start">
          <Control
            label={asset.name}
            hint={<span style={{ whiteSpace: 'pre-line' }}>{lines.filter(Boolean).join('\n')}</span>}
            checked={chosen}
            onChange={onPress}
          />
          {pill && <StatusBadge label={pill} tone={chosen ? 'success' : 'neutral'} />}
        </Row>
        <Text as="div" variant="sm" tone="muted">
          <Row align="baseline">
            <b>Stores</b>
            <AssignedStoresDisclosure names={asset.assignedStoreNames} />
          </Row>
        </Text>
        {chosen && note && <Hint>{note}</Hint>}
      </Stack>
    </Card>
  );
}

/** Another screen of the workspace, which leads back here. */
function Detour({
  to,
  title,
  outlet,
}: {
  /**
   * A closed list, so a new detour has to be added here before a step can use it.
   */
  to: '/merchant/warehouses/create' | '/merchant/suppliers/new' | '/merchant/bulk';
  title: string;
  outlet: OutletKey;
}) {
  // The outlet's own keys travel with the return path, so the target screen knows which outlet it
  // was opened for.
  const params = { ...outlet, returnTo: outletWizardReturnHref(outlet.storeId) };
  return <Button variant="secondary" title={title} onPress={() => router.push({ pathname: to, params })} />;
}

/**
 * An outlet has one catalog here: picking a card overwrites catalogId in the draft.
 */
export function CatalogStep({ outlet, draft: { form, loaded, onChange }, sources, can }: StepProps) {
  const countLabel = useCatalogCounts(outlet.merchantId, loaded.catalogs);
  const [name, setName] = useState('');
  const [entryId, beginNext] = useNextEntry(loaded.catalogs, () => setName(''));
  // On success the outlet query is refreshed, which brings the new catalog into the list. On
  // failure a toast appears and the typed name stays for another try.
  const create = useCloudWrite(
    async () => {
      // The create call finishes before onChange runs, so a failed one leaves the selection as it
      // was. The name is sent trimmed: " Drinks " becomes "Drinks".
      onChange({ catalogId: (await createMerchantCatalog(outlet.merchantId, { name: name.trim() }, entryId)).id });
      setName('');
      // Reached only after a successful create, so a failed one does not move on to the next
      // entry.
      beginNext();
    },
    {
      refreshes: [outletConfigQuery],
      onError: (error) => showErrorToast(errorMessage(error, 'Could not create the catalog.')),
    },
  );
  return (
    <IfLoaded sources={sources} needs={['catalogs', 'assignments']}>
      {wizardCatalogChoices(loaded.catalogs, form.catalogId).map((catalog) => (
        <AssetCard
          key={catalog.id}
          Control={Radio}
          asset={catalog}
          lines={[
            dotted(countLabel(catalog.id), catalog.code, catalog.currency),
            catalog.isDefault ? 'Default catalog' : 'Additional catalog',
          ]}
          chosen={catalog.id === form.catalogId}
          pill={catalog.id === form.catalogId && 'Selected'}
          note={sharedBindingNote('catalog', catalog.assignedStoreNames, loaded.form.displayName)}
          onPress={() => onChange({ catalogId: catalog.id })}
        />
      ))}
      {can('products', 'update') && (
        <AddByName
          label="New catalog"
          maxLength={255}
          title="Create"
          busy={create.busy}
          value={name}
          onChange={setName}
          onAdd={create.run}
        />
      )}
    </IfLoaded>
  );
}

/**
 * `count` is the total from the sample, undefined until one has arrived, while productCount
 * belongs to the catalog as a whole. The gap between the two separates an empty catalog from one
 * this outlet does not sell from.
 */
function productsLead({ name, productCount }: CatalogOption, count: number | undefined): string {
  if (count === undefined) {
    return `Checking products on ${name}. You can continue once you know what is there, or add products now.`;
  }
  // Has to come before the general case for 0. With 12 products in the catalog and a count of 0,
  // the user must choose products; with 0 and 0, there are none to choose, and the next text
  // suggests adding some.
  if (count === 0 && productCount > 0) return `This outlet sells nothing from ${name} yet. Choose what it sells.`;
  return count === 0
    ? `${name} has no products yet. Add one or import a file, or continue and add them later.`
    : `Products already on ${name}. Add more if this outlet still needs them.`;
}

/**
 * `total` can be larger than the number of products listed, since the wizard asks for a limited
 * sample.
 */
type Samples = CloudResult<{ total: number; products: { id: string; name: string }[] }>;

export function ProductsStep({
  outlet,
  can,
  catalog,
  samples,
  onChooseProducts,
}: StepProps & { catalog: CatalogOption; samples: Samples; onChooseProducts(): void }) {
  // Missing both before the first answer and after a failure; `loading` tells the two apart, so
  // the error banner waits until loading has ended.
  const { data } = samples;
  // Two separate rights. The hint about missing access appears only when the user has neither.
  const [canAdd, canImport] = [can('products', 'create'), can('products', 'import')];
  // "Choose products" appears under the same condition as the lead's "sells nothing" text, so the
  // sentence and the button come together. The import button goes through Detour, while adding a
  // product uses a link that also carries the catalog.
  return (
    <>
      <Text as="p">{productsLead(catalog, data?.total)}</Text>
      {samples.loading && (
        <Row>
          <Spinner />
          Loading products…
        </Row>
      )}
      {!data && !samples.loading && (
        <Banner
          tone="danger"
          action={<Button size="sm" variant="secondary" title="Try again" onPress={samples.reload} />}
        >
          Could not load products for this catalog.
        </Banner>
      )}
      {data && (
        <Card>
          <Stack gap="sm">
            <Text weight="semiBold">
              {productSampleLine(
                data.total,
                data.products.map(({ name }) => name),
              )}
            </Text>
            {data.products.map(({ id, name }) => (
              <Hint key={id}>{name}</Hint>
            ))}
            {data.total === 0 && catalog.productCount === 0 && (
              <Hint>Nothing to sell from this catalog until a product is added.</Hint>
            )}
          </Stack>
        </Card>
      )}
      <Row wrap>
        {data?.total === 0 && catalog.productCount > 0 && <Button title="Choose products" onPress={onChooseProducts} />}
        {canAdd && (
          <Button
            variant="secondary"
            title="Add product"
            onPress={() => router.push(addProductMasterHref(catalog.id, outlet.merchantId, outlet.storeId))}
          />
        )}
        {canImport && <Detour to="/merchant/bulk" title="Import products" outlet={outlet} />}
        {!canAdd && !canImport && (
          <Hint>You can review products here. Adding them needs product create or import access.</Hint>
        )}
      </Row>
    </>
  );
}

/**
 * Several warehouses can be ticked. Each press hands the draft a complete new list of ids rather
 * than a single change.
 */
export function WarehouseStep({ outlet, draft: { loaded, lists, setLists }, sources, can }: StepProps) {
  return (
    <IfLoaded sources={sources} needs={['warehouses', 'assignments']}>
      <Hint>{loaded.warehouses.length > 0 ? 'Where this outlet receives its stock from.' : 'No warehouses yet.'}</Hint>
      {loaded.warehouses.map((warehouse) => {
        // Read from the draft, so a tick shows at once, before the outlet is saved.
        const chosen = lists.warehouseIds.includes(warehouse.id);
        return (
          <AssetCard
            key={warehouse.id}
            Control={Checkbox}
            asset={warehouse}
            lines={[warehouse.address, warehouse.detail]}
            chosen={chosen}
            pill={chosen && 'Assigned'}
            note={sharedBindingNote('warehouse', warehouse.assignedStoreNames, loaded.form.displayName)}
            onPress={() => setLists({ warehouseIds: toggled(lists.warehouseIds, warehouse.id) })}
          />
        );
      })}
      <Row>
        {can('warehouse', 'create') && (
          <Detour to="/merchant/warehouses/create" title="Create warehouse" outlet={outlet} />
        )}
      </Row>
    </IfLoaded>
  );
}

/**
 * Suppliers, payments and shipping each name the loaded parts they depend on, so trouble with one
 * part need not hold back the other sections.
 */
export function OperationsStep({
  outlet,
  draft: { form, onChange, loaded, lists, setLists },
  sources,
  can,
}: StepProps) {
  // Creating a supplier depends on the right to update warehouses. The shipping summary reads the
  // same form as the fields above it and so follows each change.
  return (
    <Stack gap="group">
      <Section
        title="Suppliers"
        action={
          can('warehouse', 'update') && <Detour to="/merchant/suppliers/new" title="Create supplier" outlet={outlet} />
        }
      >
        <Hint>Optional. Assign a vendor you receive stock from, or skip this.</Hint>
        <IfLoaded sources={sources} needs={['suppliers', 'assignments']}>
          {loaded.suppliers.length === 0 && <Hint>No suppliers yet.</Hint>}
          {loaded.suppliers.map((supplier) => {
            // Suppliers are optional, and their pill also spells out "Not assigned", where an
            // unticked warehouse shows no pill.
            const chosen = lists.supplierIds.includes(supplier.id);
            return (
              <AssetCard
                key={supplier.id}
                Control={Checkbox}
                asset={supplier}
                lines={[supplier.contact ?? 'No contact', supplier.address, supplier.status]}
                chosen={chosen}
                pill={chosen ? 'Assigned' : 'Not assigned'}
                onPress={() => setLists({ supplierIds: toggled(lists.supplierIds, supplier.id) })}
              />
            );
          })}
        </IfLoaded>
      </Section>
      <Section title="In-store payments">
        <Hint>{TILL_TENDERS_HINT}</Hint>
        <IfLoaded sources={sources} needs={['tenders']}>
          <OptionSwitches
            options={lists.posPayments}
            onChange={(posPayments) => setLists({ posPayments })}
            lockedHint="Locked by Support Desk."
          />
        </IfLoaded>
      </Section>
      <Section title="Shipping">
        <IfLoaded sources={sources} needs={['shop']}>
          <DeliveryFields form={form} onChange={onChange} />
          <Hint>{shippingSummary(form)}</Hint>
        </IfLoaded>
      </Section>
      <Section title="Fulfillment">
        <Switch
          label="Fulfill from linked warehouse"
          hint="E-commerce orders draw stock automatically."
          checked={form.fulfillFromWarehouse}
          onChange={(fulfillFromWarehouse) => onChange({ fulfillFromWarehouse })}
        />
      </Section>
    </Stack>
  );
}
