/*
 * Draws the first step of the grok_product mock-up, where a product is described before it is
 * priced. The product name is bound to the shared state, because goNext checks it before leaving
 * this step. The photo flag, codes, shelf-life kind and category stay in a module-level form
 * object that the screen changes through set. Codes are made on the spot from random or sample
 * values, and the category picker opens as a modal.
 */
import {
  Button,
  bind,
  Chip,
  CODE_FIELD,
  chevron,
  Description,
  Field,
  Fold,
  Group,
  Heading,
  Input,
  Lines,
  Link,
  Photo,
} from '../shared/controls.tsx';
import { Modal } from '../shared/modal.tsx';
import { BRAND, DRINK, DRINK_BARCODE, DRINK_SKU } from '../shared/samples.ts';
import { state, toast } from './state.ts';

/**
 * The keys are what form.expiry stores and the values are the chip labels. Pressing the chip that
 * is already on puts '' back, so at most one kind is chosen and none is allowed.
 */
const SHELF_LIFE = { sell_by: 'Sell by', best_before: 'Best before', expiry: 'Expiry', use_by: 'Use by' };
const CATEGORIES = ['Drinks', 'Water', 'Snacks', 'Dairy', 'Household'];

/**
 * Kept outside the component, so the values outlast an unmount. An empty string in expiry or
 * category means nothing is chosen.
 */
const form = { photo: false, expiry: '', sku: '', barcode: '', conflict: false, category: '', choosesCategory: false };
const set = (fields: Partial<typeof form>) => Object.assign(form, fields);

const randomBelow = (limit: number) => Math.floor(Math.random() * limit);
/**
 * There are 36 ** 6 numbers of up to six base-36 digits, so the random part never grows past six
 * characters. Short draws are padded: 35 gives Z, and so SKU-00000Z.
 */
const newSku = () =>
  `SKU-${randomBelow(36 ** 6)
    .toString(36)
    .toUpperCase()
    .padStart(6, '0')}`;
/**
 * The offset holds the random part at nine digits, from 100000000 to 999999998, so the 8850 prefix
 * brings the code to 13 digits each time.
 */
const newBarcode = () => `8850${100_000_000 + randomBelow(899_999_999)}`;

/**
 * Fills in the sample barcode and raises conflict, which shows the already-in-use note under the
 * field. Generate lowers it again.
 */
function scan() {
  set({ barcode: DRINK_BARCODE, conflict: true });
  toast('Scanned (mock).');
}

export function About() {
  const closeCategories = () => set({ choosesCategory: false });
  const barcodeLinks = (
    <>
      <Link onPress={() => set({ barcode: newBarcode(), conflict: false })}>Generate</Link>
      <Link onPress={scan}>Scan</Link>
    </>
  );
  return (
    <>
      <Heading title="About this product" line="Add a photo, name, and description. Price comes next." />
      <Photo on={form.photo} onPress={() => set({ photo: !form.photo })}>
        <span>{form.photo ? '🖼' : '📷'}</span>
        {form.photo ? 'Photo added' : 'Add Photo'}
      </Photo>
      <Field label="Product Name" required placeholder={`e.g., ${DRINK}`} {...bind(state, 'name')} />
      {state.name.toLowerCase().includes(BRAND.toLowerCase()) && (
        <div className="note stack">
          <small>Similar products in this store</small>
          <Lines title={DRINK} line={`${DRINK_SKU} · GH₵5.00`} />
        </div>
      )}
      <Description hint="Optional. Customers can see this online." placeholder="e.g., Ice-cold 500ml bottle">
        <Link aria-label="Set category yourself" onPress={() => set({ choosesCategory: true })}>
          ⋯
        </Link>
      </Description>
      <div className="pair">
        <Field
          label="SKU"
          {...CODE_FIELD}
          {...bind(form, 'sku')}
          links={<Link onPress={() => set({ sku: newSku() })}>Generate</Link>}
        />
        <Field label="Barcode" {...CODE_FIELD} {...bind(form, 'barcode')} links={barcodeLinks}>
          {form.conflict && <span className="bad">This barcode is already on {BRAND} Cola 330ml.</span>}
        </Field>
      </div>
      <Field label="Warn me when stock is low" inputMode="numeric" defaultValue="10" />
      <Group
        label="Shelf life (optional)"
        hint="Leave blank if this product has no sell-by, best-before, expiry, or use-by date."
      >
        <div className="row">
          {Object.entries(SHELF_LIFE).map(([kind, label]) => (
            <Chip
              key={kind}
              on={form.expiry === kind}
              onPress={() => set({ expiry: form.expiry === kind ? '' : kind })}
            >
              {label}
            </Chip>
          ))}
        </div>
        <Input type="date" aria-label="Shelf-life date" />
      </Group>
      <Fold head={(isOpen) => `Shelves (Optional) ${chevron(isOpen)}`}>
        <Input aria-label="Shelves" placeholder="e.g. Drinks · Fridge 2" />
      </Fold>
      <Modal title="Set category yourself" isOpen={form.choosesCategory} onClose={closeCategories}>
        <Heading title="Set category yourself" line="Requires a network connection in the live app." />
        <div className="row">
          {CATEGORIES.map((category) => (
            <Chip key={category} on={form.category === category} onPress={() => set({ category })}>
              {category}
            </Chip>
          ))}
        </div>
        <Button onPress={closeCategories}>Close</Button>
      </Modal>
    </>
  );
}
