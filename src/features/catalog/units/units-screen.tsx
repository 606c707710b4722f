/*
 * Edits one product's units in either of two editors: the full one, or the guided wizard once the
 * user asks for it. Both write through `save`, which puts a question about cost before the write,
 * and both end in the same notice that leads back. The product's details are read here for the
 * heading, the price notes and that question. Each editor is keyed by product id, so another
 * product starts afresh.
 */
import { type ReactNode, useRef, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { PermissionGate } from '#features/shared/permission-gate.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { pathOf, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { CHANGE_PRODUCTS } from '#features/shell/routing/route-rights.ts';
import { formatCurrency } from '#lib/money.ts';
import { chargeHere, loadProductDetails, type ProductDetails } from '#services/catalog/products/product-details.ts';
import type { UomConfiguratorPayload } from '#services/catalog/units/unit-payload.ts';
import { persistUomConfiguratorPayload } from '#services/warehouse/unit-setup.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  confirmLeave,
  EmptyState,
  FORM_SCREEN_WIDE_MAX_WIDTH,
  FormScreenLayout,
  showInfo,
  Text,
  WORDS_TO_COME,
} from '#ui/index.ts';
import { agreesToUnitCost } from '../cost-doubt.ts';
import { PackHere } from '../detail/price-cards.tsx';
import { ProductNotHere, useIsElsewhere } from '../detail/product-not-here.tsx';
import { MasterUnitsPricingEditor, UNSAVED_UNITS, type UnitsEditorHandle } from './master-units-pricing-editor.tsx';
import { UomConfiguratorWizard } from './uom-configurator-wizard.tsx';

/** The catalog's prices are typed here, an outlet's own and discounts on the product's page: each must know of the other. */
function ChargeNote({ details }: { details: ProductDetails }) {
  const { product, currency, outletPriceCents } = details;
  // The sentence about an outlet's own price prints listPriceCents, so it relies on chargeHere
  // putting that price there, before any offer. With an own price of 900 and a charge of 810, both
  // sentences appear; with no own price and equal amounts, neither does and nothing is drawn.
  const { unitPriceCents, listPriceCents } = chargeHere(details);
  const isOwn = outletPriceCents !== null;
  const isOnOffer = unitPriceCents < listPriceCents;
  if (!isOwn && !isOnOffer) return null;
  const charged = formatCurrency(unitPriceCents, currency);
  // An offer can stand without a percentage; null or 0 here gives the plain "On offer."
  const percent = product.discount_percentage;
  return (
    <Banner icon="pricetag-outline">
      {isOwn && `This outlet has a price of its own, ${formatCurrency(listPriceCents, currency)}. `}
      {isOnOffer && (percent ? `On offer: ${percent}% off. ` : 'On offer. ')}
      {isOnOffer && `This outlet charges ${charged}.`}
    </Banner>
  );
}

export function UnitsScreen() {
  const params = useRouteParams();
  // An empty productId falls through to id as well, which `??` would not do.
  const id = params.productId || params.id;
  const editor = useRef<UnitsEditorHandle>(null);
  const storeId = useAuthStore(activeStoreId);
  // Without an id nothing is read. The outlet is a dependency beside the id, because the price
  // details belong to one outlet.
  const read = async (db?: LocalDb) => (id ? loadProductDetails(id, storeId, db) : null);
  const details = useLocalQuery(read, [id, storeId]).data;
  const { merchantId } = params;
  // Falsy without an id, so that going back then leads to the catalogs instead of a product page.
  const ofProduct = id && pathOf({ pathname: '/product/[id]', params: { id, merchantId } });
  const goBack = useSafeBackHandler(ofProduct || '/merchant/catalogs');
  const isElsewhere = useIsElsewhere(details?.merchantId);
  const [guided, setGuided] = useState(false);
  // Switching to the wizard unmounts the full editor, so unsaved changes are asked about first. An
  // empty ref counts as nothing unsaved.
  const guide = () => confirmLeave(editor.current?.hasUnsavedChanges ?? false, () => setGuided(true), UNSAVED_UNITS);
  const reportSaved = () => showInfo('Saved', 'Unit settings saved successfully.', goBack);

  // Shared by the early returns, the permission gate and the full editor. "Guide me" comes only
  // with a footer, so the two early returns below do not offer it. The wizard draws a layout of
  // its own.
  const frame = (body: ReactNode, footer?: ReactNode) => (
    <FormScreenLayout
      subtitle={details?.product.name ?? WORDS_TO_COME}
      maxWidth={FORM_SCREEN_WIDE_MAX_WIDTH}
      onBack={goBack}
      actions={footer && <Button size="sm" variant="secondary" title="Guide me" onPress={guide} />}
      footer={footer}
    >
      {body}
    </FormScreenLayout>
  );
  // Both early returns stand after the last hook, since React needs the same hooks in the same
  // order on each render.
  if (!id) return frame(<EmptyState icon="cube-outline" title="Select a product to configure its units." />);
  if (isElsewhere) return frame(<ProductNotHere />);
  // Resolves to false when the user does not agree to the cost, with nothing written, and to true
  // after the write. A failed write rejects, and the calling editor has to deal with it. The
  // question compares against the stored cost, so it is put only once the details are there.
  const save = async (payload: UomConfiguratorPayload, opened?: UomConfiguratorPayload): Promise<boolean> => {
    if (details && !(await agreesToUnitCost(payload, details.product.cost_cents, details.currency))) return false;
    await persistUomConfiguratorPayload(id, payload, opened);
    return true;
  };
  return (
    <PermissionGate right={CHANGE_PRODUCTS} frame={frame}>
      {guided ? (
        <UomConfiguratorWizard
          key={id}
          mode="edit"
          productId={id}
          productName={details?.product.name}
          onSave={async (payload, opened) => {
            // The result goes back to the wizard, which takes false as called off and keeps the
            // answers. The notice must wait for true, because closing it leads away from the
            // screen.
            const isSaved = await save(payload, opened);
            if (isSaved) reportSaved();
            return isSaved;
          }}
          onCancel={() => setGuided(false)}
        />
      ) : (
        <MasterUnitsPricingEditor
          key={id}
          ref={editor}
          mode="edit"
          productId={id}
          frame={(form, footer) =>
            frame(
              <>
                {details && <ChargeNote details={details} />}
                <Text as="p" tone="muted">
                  What you change here holds at every outlet. One with a price of its own keeps it.
                </Text>
                {form}
              </>,
              footer,
            )
          }
          noteOn={(pack) => details && <PackHere pack={pack} details={details} currency={details.currency} />}
          onCancel={goBack}
          onSave={save}
          onSaved={reportSaved}
        />
      )}
    </PermissionGate>
  );
}
