/*
 * A four-step wizard that creates an outlet. The screen first loads what the business has already,
 * then mounts a form that holds one `NewOutlet` entry for all steps, so moving between steps loses
 * nothing. Next checks the current step and moves on, or on the last step sends the entry to the
 * cloud, refreshes the outlet queries and leaves for the outlets page.
 */
import { useRef, useState } from 'react';
import { type CloudResult, refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { parseE164 } from '#lib/phone.ts';
import { outletProductsProblem } from '#lib/trade/goods/outlet-products.ts';
import {
  addOutlet,
  blankOutletProducts,
  type NewOutlet,
  type NewOutletFault,
  newOutletFault,
  outletCreateFailureMessage,
} from '#services/merchant/add-outlet.ts';
import { addOutletQuery } from '#services/merchant/outlet-config/queries.ts';
import { chromeHintsQuery, userOutletsQuery } from '#services/merchant/queries.ts';
import { LoadState, showErrorToast, showSuccessToast, useAction, useConfirmLeave, WizardFrame } from '#ui/index.ts';
import { MerchantPage } from '../../kit/index.ts';
import { useActiveMerchantId } from '../../use-active-merchant.ts';
import { ConnectionNotice } from '../outlet-frame.tsx';
import { type Business, ProductsStep, ReviewStep, ShopStep, WarehousesStep } from './add-outlet-steps.tsx';

const STEPS = [
  { key: 'shop', label: 'This shop' },
  { key: 'products', label: 'Products' },
  { key: 'warehouses', label: 'Warehouses' },
  { key: 'review', label: 'Review' },
] as const;

type Step = (typeof STEPS)[number]['key'];

/**
 * The phone starts from the first outlet's number with its national part blanked. With warehouses
 * at hand the choice is `link` with the default ones ticked: of three with one default, that one
 * id. If none is default the list starts empty, and `stepProblem` holds the warehouses step until
 * one is ticked.
 */
const blankEntry = ({ outlets, warehouses, catalogs }: Business): NewOutlet => ({
  name: '',
  phone: { ...parseE164(outlets[0]?.phone), nationalNumber: '' },
  storeTypeScope: '',
  openMarketId: null,
  ...blankOutletProducts(outlets, catalogs),
  warehouseChoice: warehouses.length > 0 ? 'link' : 'none',
  warehouseIds: warehouses.filter(({ isDefault }) => isDefault).map(({ id }) => id),
  newWarehouseName: '',
});

/**
 * Gives the message that keeps a step from being left, or null. The shop and review steps both use
 * `newOutletFault`; products and warehouses have checks of their own.
 */
function stepProblem(step: Step, entry: NewOutlet): string | null {
  if (step === 'products') return outletProductsProblem(entry);
  if (step !== 'warehouses') return newOutletFault(entry)?.message ?? null;
  if (entry.warehouseChoice === 'link' && entry.warehouseIds.length === 0) return 'Select a warehouse to link';
  return entry.warehouseChoice === 'create' && !entry.newWarehouseName.trim()
    ? 'Enter a name for the new warehouse'
    : null;
}

export function AddOutletScreen() {
  const { merchantId, loading } = useActiveMerchantId();
  const query = useCloudQuery(addOutletQuery, loading ? null : { merchantId });
  const back = useSafeBackHandler('/merchant/outlets');
  // Data is looked at before the loading state, so the form stays mounted as long as the query has
  // some, and `ConnectionNotice` inside it reports on the query. The key gives another merchant a
  // new form.
  if (query.data)
    return (
      <AddOutletForm key={merchantId} merchantId={merchantId} query={query} business={query.data} onLeave={back} />
    );
  return (
    <MerchantPage onBack={back}>
      <LoadState shape="form" of={query}>
        {() => null}
      </LoadState>
    </MerchantPage>
  );
}

interface FormProps {
  merchantId: string | null;
  query: CloudResult<Business>;
  business: Business;
  onLeave(): void;
}

function AddOutletForm({ merchantId, query, business, onLeave }: FormProps) {
  const { name = '' } = useRouteParams();
  // Read once, at mount: a later `business` changes what the steps offer, not what was entered. A
  // name from the route replaces the blank one.
  const [entry, setEntry] = useState(() => ({ ...blankEntry(business), name }));
  const [step, setStep] = useState<Step>('shop');
  // The fault as of the last press of Next. `ShopStep` gets it only while the entry still fails
  // with the same message, so no field is marked before the first press, and a mended one is
  // cleared at once.
  const [refused, setRefused] = useState<NewOutletFault | null>(null);
  const nameField = useRef<HTMLInputElement>(null);
  // Made once per mounted form, so pressing create again after a failure sends the same key and
  // can be recognised as the same request.
  const [idempotencyKey] = useState(newSyncUuid);

  const create = useAction(async () => {
    try {
      const { storeId, needsChannel } = await addOutlet(entry, { ...business, merchantId, idempotencyKey });
      await refreshQueries(userOutletsQuery, chromeHintsQuery);
      showSuccessToast(storeId ? `"${entry.name.trim()}" is ready` : 'Outlet created');
      router.replace({
        pathname: '/merchant/merchant-hub/outlets',
        params: storeId ? { createdStoreId: storeId } : {},
      });
      // Pushed on top of the outlets page that has just replaced the form, so going back from the
      // category page leads there and not to the filled form.
      if (storeId && needsChannel)
        router.push({ pathname: '/(auth)/store-category', params: { from: 'hub', storeId } });
    } catch (error) {
      showErrorToast(outletCreateFailureMessage(error));
    }
  });

  // A name that differs from the route's is what counts as unsaved. The question is lifted while
  // `create` runs, because its own navigation leaves this form.
  useConfirmLeave(entry.name.trim() !== name && !create.busy);

  function next() {
    const problem = stepProblem(step, entry);
    const fault = newOutletFault(entry);
    setRefused(fault);
    // This fault is left to the field that shows it, with focus for the name; other problems get a
    // toast.
    if (fault && problem === fault.message) return fault.field === 'name' ? nameField.current?.focus() : undefined;
    if (problem) return showErrorToast(problem);
    // From `shop`, index 0, this gives `products`. From `review`, index 3, it reads `STEPS[4]`,
    // which is undefined, and that is the signal to create.
    const following = STEPS[STEPS.findIndex(({ key }) => key === step) + 1];
    if (following) setStep(following.key);
    else void create.run();
  }

  // Changes are merged into the latest entry, not the rendered one, so two calls in one event both
  // survive.
  const shared = { business, entry, set: (changes: Partial<NewOutlet>) => setEntry((now) => ({ ...now, ...changes })) };
  return (
    <WizardFrame
      onBack={onLeave}
      steps={STEPS}
      current={step}
      onStep={setStep}
      onNext={next}
      nextLabel={step === 'review' ? 'Create outlet' : 'Next'}
      busy={create.busy}
    >
      <ConnectionNotice of={query} />
      {step === 'shop' && (
        <ShopStep
          {...shared}
          nameField={nameField}
          fault={newOutletFault(entry)?.message === refused?.message ? refused : null}
        />
      )}
      {step === 'products' && <ProductsStep {...shared} />}
      {step === 'warehouses' && <WarehousesStep {...shared} />}
      {step === 'review' && <ReviewStep {...shared} />}
    </WizardFrame>
  );
}
