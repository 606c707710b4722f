/*
 * The bodies of the add-outlet wizard's steps: shop details, products, warehouses and a closing
 * summary. The entry belongs to the caller; a step reads it and hands back just the changed fields
 * through `set`. Switching a choice hides the fields of the other options without clearing them,
 * so their values come back with the choice. The summary therefore reads each choice first, and
 * then only the fields that go with it.
 */
import { type Ref, useState } from 'react';
import { formatPhoneForDisplay, parseE164 } from '#lib/phone.ts';
import type { OutletProducts } from '#lib/trade/goods/outlet-products.ts';
import type { NewOutlet, NewOutletFault } from '#services/merchant/add-outlet.ts';
import { OUTLET_DISPLAY_NAME_MAX } from '#services/merchant/outlet-config/form.ts';
import type { addOutletQuery } from '#services/merchant/outlet-config/queries.ts';
import { STORE_TYPE_SCOPES } from '#services/outlets/store-type-scope.ts';
import { Button, Choices, PhoneField, Row, SelectField, Text, TextField } from '#ui/index.ts';
import { EnvironmentFields } from '../environment-fields.tsx';
import { Captioned, Hint } from '../pieces.tsx';
import { OutletSelector, WarehouseSelector } from './selectors.tsx';
import { StoreAudiencePicker } from './store-audience-picker.tsx';

/**
 * Derived from what the query fetches, so a change to its result shows up as type errors in the
 * steps.
 */
export type Business = Awaited<ReturnType<typeof addOutletQuery.fetch>>;

interface StepProps {
  business: Business;
  entry: NewOutlet;
  set(changes: Partial<NewOutlet>): void;
}

/**
 * Takes the fault from outside instead of checking the entry itself, so the form decides when an
 * error appears. `nameField` lets the form put the focus back on the name.
 */
export function ShopStep({
  business: { outlets, defaults },
  entry,
  set,
  fault,
  nameField,
}: StepProps & { fault: NewOutletFault | null; nameField: Ref<HTMLInputElement> }) {
  // Local to the step: picking an outlet here changes nothing in the entry until Use is pressed.
  const [lenderId, setLenderId] = useState(outlets[0]?.id ?? null);
  // There is one fault at a time, so at most one of name, phone and place is marked.
  const errorAt = (field: NewOutletFault['field']) => (fault?.field === field ? fault.message : undefined);
  // Undefined or empty if there is no such outlet or its phone is missing or blank, which disables
  // Use. Otherwise Use replaces the whole phone value, not just the national number.
  const lent = outlets.find(({ id }) => id === lenderId)?.phone?.trim();
  return (
    <>
      <TextField
        ref={nameField}
        autoFocus
        label="Outlet name"
        required
        maxLength={OUTLET_DISPLAY_NAME_MAX}
        autoCapitalize="words"
        error={errorAt('name')}
        value={entry.name}
        onChange={(name) => set({ name })}
      />
      <PhoneField
        label="Contact phone"
        required
        error={errorAt('phone')}
        value={entry.phone}
        onChange={(phone) => set({ phone })}
      />
      {outlets.length > 0 && (
        <Captioned label="Copy number from another outlet">
          <Row>
            <OutletSelector
              name="Select outlet to copy phone from"
              title="Copy from outlet"
              outlets={outlets}
              value={lenderId}
              onChange={setLenderId}
            />
            <Button
              variant="secondary"
              title="Use"
              aria-label="Use selected outlet phone number"
              disabled={!lent}
              onPress={() => set({ phone: parseE164(lent) })}
            />
          </Row>
        </Captioned>
      )}
      <EnvironmentFields value={entry} countryCode={defaults.countryCode} error={errorAt('place')} onChange={set} />
      <StoreAudiencePicker compact />
    </>
  );
}

/**
 * `as const` keeps the ids as literal types, which lets `onChange` pass one straight on as
 * `catalogStrategy`.
 */
const STRATEGIES = [
  {
    id: 'share_pick',
    icon: 'albums-outline',
    label: 'Share an existing catalog',
    meta: 'Sell products that the business has already',
  },
  {
    id: 'new_catalog',
    icon: 'add-circle-outline',
    label: 'Start a new catalog',
    meta: 'This shop sells something else',
  },
] as const;

/**
 * These ids exist only on screen. The entry holds the boolean `copyListings`, and `ProductsStep`
 * translates both ways: `copy` is true, `none` is false.
 */
const LISTINGS = [
  { id: 'copy', label: 'Copy what another outlet sells' },
  { id: 'none', label: 'Start with nothing listed, and pick products later' },
] as const;

/**
 * Asks for less than `StepProps`: two lists of the business and the product part of an entry. A
 * form that holds only these can show the step as well, so it must not come to depend on the name
 * or the warehouses.
 */
interface ProductsProps {
  business: Pick<Business, 'outlets' | 'catalogs'>;
  entry: OutletProducts;
  set(changes: Partial<OutletProducts>): void;
}

/**
 * Sharing is disabled for a business without outlets. Under sharing, the catalog field appears
 * only when listings are not copied and there is more than one catalog to pick from; with a single
 * one, `catalogId` stays as the entry has it. When listings are copied, a source outlet is asked
 * for instead.
 */
export function ProductsStep({ business: { outlets, catalogs }, entry, set }: ProductsProps) {
  return (
    <>
      <Choices
        label="Products"
        options={STRATEGIES.map((each) => ({ ...each, disabled: each.id === 'share_pick' && outlets.length === 0 }))}
        value={entry.catalogStrategy}
        onChange={(catalogStrategy) => set({ catalogStrategy })}
      />
      {entry.catalogStrategy === 'new_catalog' ? (
        <TextField
          label="New catalog name"
          maxLength={255}
          value={entry.newCatalogName}
          onChange={(newCatalogName) => set({ newCatalogName })}
        />
      ) : (
        <>
          <Choices
            label="Listings"
            options={LISTINGS}
            value={entry.copyListings ? 'copy' : 'none'}
            onChange={(id) => set({ copyListings: id === 'copy' })}
          />
          {!entry.copyListings && catalogs.length > 1 && (
            <SelectField
              label="Catalog"
              hint="What this outlet picks its products from."
              options={catalogs.map(({ id, name }) => ({ id, label: name }))}
              value={entry.catalogId ?? ''}
              onChange={(catalogId) => set({ catalogId })}
            />
          )}
          {entry.copyListings && (
            <Captioned label="Copy from">
              <OutletSelector
                name="Select outlet to copy listings from"
                title="Copy listings from"
                subtitle="Listings and outlet prices only — stock stays at zero here."
                outlets={outlets}
                value={entry.sourceOutletId}
                onChange={(sourceOutletId) => set({ sourceOutletId })}
              />
            </Captioned>
          )}
        </>
      )}
    </>
  );
}

/**
 * The ids are the values of `warehouseChoice` and also the keys by which `ReviewStep` finds its
 * wording, so a new choice needs an entry there and, if it has a field to fill, a check in the
 * form.
 */
const WAREHOUSE_CHOICES = [
  {
    id: 'link',
    icon: 'link-outline',
    label: 'Link existing warehouses',
    meta: 'Receive stock from where it is kept now',
  },
  { id: 'create', icon: 'business-outline', label: 'Create a new warehouse', meta: 'A place of its own for this shop' },
  { id: 'none', icon: 'time-outline', label: 'Decide later', meta: 'Assign one in the outlet’s settings' },
] as const;

/**
 * Linking is disabled while the business has no warehouses. Ticked ids stay in the entry when
 * another choice is made: tick two, switch to `create` and back, and both are still ticked.
 */
export function WarehousesStep({ business: { warehouses }, entry, set }: StepProps) {
  return (
    <>
      <Choices
        label="Warehouses"
        options={WAREHOUSE_CHOICES.map((each) => ({
          ...each,
          disabled: each.id === 'link' && warehouses.length === 0,
        }))}
        value={entry.warehouseChoice}
        onChange={(warehouseChoice) => set({ warehouseChoice })}
      />
      {entry.warehouseChoice === 'link' && (
        <WarehouseSelector
          warehouses={warehouses}
          value={entry.warehouseIds}
          onChange={(warehouseIds) => set({ warehouseIds })}
        />
      )}
      {entry.warehouseChoice === 'create' && (
        <TextField
          label="New warehouse name"
          maxLength={255}
          value={entry.newWarehouseName}
          onChange={(newWarehouseName) => set({ newWarehouseName })}
        />
      )}
    </>
  );
}

export function ReviewStep({ business, entry }: StepProps) {
  // With `copyListings` off nothing matches, even if a source outlet is still set from before, and
  // the summary speaks of a shared catalog with nothing listed.
  const source = business.outlets.find(({ id }) => entry.copyListings && id === entry.sourceOutletId);
  const shared = source ? `Listings and prices of ${source.name}` : 'Shared catalog, nothing listed yet';
  // Names follow the order of the business's list, not of ticking: with A, B and C listed and the
  // ids of C and A ticked, the line reads "A, C".
  const linked = business.warehouses.filter(({ id }) => entry.warehouseIds.includes(id)).map(({ name }) => name);
  // All three wordings are built and one is picked by `warehouseChoice`, so ids left from an
  // earlier `link` do not show under `none`.
  const warehouses = { link: linked.join(', '), create: `New: ${entry.newWarehouseName.trim()}`, none: 'None yet' };
  // The labels double as React keys below, so they must differ. The audience is fixed text; only
  // its currency comes from the business. A scope id that is not in `STORE_TYPE_SCOPES` leaves its
  // value blank.
  const rows = [
    ['Outlet', entry.name.trim()],
    ['Contact phone', formatPhoneForDisplay(entry.phone)],
    ['Operating environment', STORE_TYPE_SCOPES.find(({ id }) => id === entry.storeTypeScope)?.label],
    ['Sells to', `Individuals (B2C), in ${business.defaults.currencyCode}`],
    ['Products', entry.catalogStrategy === 'new_catalog' ? `New catalog: ${entry.newCatalogName.trim()}` : shared],
    ['Warehouses', warehouses[entry.warehouseChoice]],
  ];
  return rows.map(([label, value]) => (
    <div key={label}>
      <Hint>{label}</Hint>
      <Text weight="semiBold">{value}</Text>
    </div>
  ));
}
