/*
 * Shows a product form as three steps, with step 2 drawn either as simple pricing or as a units
 * editor. The step number and the units flag in the shared state decide which screen appears, and
 * the buttons change them through switchStep and toggleUomDetailView. Prices, names and the pack
 * factor also live in that state, so what is entered on one screen can appear on the next. Many
 * other fields just start from sample values and are not tied to the state.
 */
import '@fontsource-variable/plus-jakarta-sans/index.css';
import { Button, bind, Description, Field, Heading, Lines, Link, Photo, Primary, Select } from '../shared/controls.tsx';
import { Screen, SideBar } from '../shared/frame.tsx';
import { leading } from '../shared/numbers.ts';
import { mount, scrollToTop } from '../shared/page.tsx';
import { DRINK, DRINK_BARCODE, DRINK_SKU } from '../shared/samples.ts';
import { marginText, recalcSimpleMargin, state, switchStep, toggleUomDetailView } from './state.ts';
import { UnitsView } from './units-view.tsx';
import './page.css';

/**
 * Steps count from 1 while the array counts from 0, hence the added 1: the third entry, at index
 * 2, opens step 3.
 */
const STEPS = [
  { name: 'About the product', line: 'Photo, name, description, SKU' },
  { name: 'How you sell it', line: 'Price, packs & volume tiers' },
  { name: 'How many you have', line: 'Initial shelf & warehouse stock' },
].map((step, index) => ({ ...step, onPress: () => switchStep(index + 1) }));

/**
 * Steps 1 and 2 move on by one; on step 3 the number equals the length of STEPS, so the message
 * appears and the step stays.
 */
function next() {
  if (state.step < STEPS.length) switchStep(state.step + 1);
  else alert('Product saved successfully in gemini_product worktree mockup!');
}

/**
 * Shared by all the screens, which differ just in the two labels. Back is disabled on step 1,
 * which keeps it from asking for step 0.
 */
const Buttons = ({ back, forward }: { back: string; forward: string }) => (
  <div className="row between buttons">
    <Button disabled={state.step === 1} onPress={() => switchStep(state.step - 1)}>
      {back}
    </Button>
    <Primary onPress={next}>{forward}</Primary>
  </div>
);

const About = () => (
  <>
    <h2>Step 1: About the product</h2>
    <Photo>📷 Add Photo</Photo>
    <Field label="Product Name" required defaultValue={DRINK} placeholder={`e.g., ${DRINK}`} />
    <Description
      hint="Optional. Visible to online shoppers."
      placeholder="e.g., Ice-cold refreshing carbonated soft drink 500ml bottle"
    />
    <div className="pair">
      <Select label="Category" options={['Beverages & Drinks', 'Groceries & Snacks', 'Personal Care']} />
      <Field label="Low Stock Warning Threshold" type="number" defaultValue="10" />
    </div>
    <div className="pair">
      <Field
        label="SKU"
        defaultValue={DRINK_SKU}
        placeholder="Optional SKU code"
        links={<Link onPress={scrollToTop}>Generate</Link>}
      />
      <Field
        label="Barcode"
        defaultValue={DRINK_BARCODE}
        placeholder="Optional barcode"
        links={<Link onPress={scrollToTop}>Scan / Generate</Link>}
      />
    </div>
    <Select
      label="Shelf Life / Expiry (optional)"
      options={['No expiration tracking required', 'Has expiration date']}
    />
    <Buttons back="Back" forward="Continue to Pricing & Selling Units →" />
  </>
);

/**
 * The margin is worked out again from the two price texts at each render, so it needs no field in
 * the state. When marginText gives null, for a missing cost or a sale without profit, the badge
 * loses its green style and shows the fallback text.
 */
function SimplePrice() {
  const margin = marginText(leading(state.simpleSell), leading(state.simpleCost));
  // The key picks the state field that the input edits. recalcSimpleMargin goes along as the
  // change handler, which copies both prices into the base prices that the units editor starts
  // from.
  const field = (key: 'simpleSell' | 'simpleCost') => ({
    type: 'number',
    prefix: 'GH₵',
    ...bind(state, key, recalcSimpleMargin),
  });
  // Opening the units editor does more than switch the view: toggleUomDetailView also works out
  // the pack cost again, so 10.00 at a factor of 2 gives 20.00 and a pack cost typed earlier is
  // replaced.
  const openUnits = () => toggleUomDetailView(true);
  return (
    <>
      <div className="row between">
        <Heading title="Step 2: Pricing" line="Set your primary single-unit selling price and optional cost price." />
        <Button onPress={openUnits}>⚡ Advanced / Multi-pack Mode</Button>
      </div>
      <div className="pair large">
        <Field
          label="Selling Price"
          required
          hint="Price charged per single unit (Box/Piece)"
          {...field('simpleSell')}
        />
        <Field label="Cost Price (Optional)" {...field('simpleCost')}>
          <span className={margin ? 'badge good' : 'badge'}>
            {margin ? `▲ ${margin} Profit Margin` : 'No profit margin calculated'}
          </span>
        </Field>
      </div>
      <div className="row between note">
        <Lines
          title="📦 Selling in Packs, Crates, or Wholesale Tiers?"
          line="Set up multi-unit pricing, volume discounts, or separate POS/Marketplace channels."
        />
        <Button onPress={openUnits}>Configure Packs & Units →</Button>
      </div>
      <Buttons back="← Back to About Product" forward="Continue to Initial Stock →" />
    </>
  );
}

/**
 * Still step 2, so Back and forward lead to steps 1 and 3 just as they do from simple pricing.
 * Closing the editor changes the flag alone and leaves the step number as it is.
 */
const Units = () => (
  <>
    <div className="row between">
      <span className="badge good">Full UoM Power Mode</span>
      <Button onPress={() => toggleUomDetailView(false)}>✕ Switch to Simple Pricing</Button>
    </div>
    <Heading
      title="Step 2: Units & Pricing Configuration"
      line="Configure base unit, bundled packs, sales channels, minimum orders, and volume discount tiers."
    />
    <UnitsView />
    <Buttons back="← Back to About Product" forward="Save Units & Continue to Stock →" />
  </>
);

/**
 * The labels follow the unit and pack names chosen in step 2. The counts and the total are fixed
 * sample figures: 50 + 10 × 2 = 70.
 */
const Stock = () => (
  <>
    <Heading
      title="Step 3: Initial Stock Count"
      line="Count stock in whichever unit is convenient — Tavo POS auto-converts to base units."
    />
    <div className="pair">
      <Field label={`Stock in ${state.names} (Base Unit)`} type="number" defaultValue="50" />
      <Field label={`Stock in ${state.stockPackName} (Bundles)`} type="number" defaultValue="10" />
    </div>
    <p className="note">📊 Total inventory calculate: 70 Base {state.names} (50 base + 10 packs of 2x).</p>
    <Buttons back="← Back to Pricing" forward="Finish & Save Product ✓" />
  </>
);

// The four conditions exclude one another, so one screen is shown for each step from 1 to 3; a new
// step needs its own entry in STEPS and its own condition here. The side bar takes an index from
// 0, hence the subtraction. Reset reloads the page, which brings the seed values of the state
// back.
mount(() => (
  <div className="page">
    <header className="row masthead">
      🛍️ <h1>Tavo POS catalog</h1>
      <span className="badge">gemini_product</span>
      <span className="badge good push">Redesigned UoM & Pricing Wizard</span>
      <Button onPress={() => location.reload()}>Reset Form</Button>
    </header>
    <div className="columns">
      <SideBar steps={STEPS} current={state.step - 1} />
      <main>
        <Screen shown={state.step === 1}>
          <About />
        </Screen>
        <Screen shown={state.step === 2 && !state.showsUnits}>
          <SimplePrice />
        </Screen>
        <Screen shown={state.step === 2 && state.showsUnits}>
          <Units />
        </Screen>
        <Screen shown={state.step === 3}>
          <Stock />
        </Screen>
      </main>
    </div>
  </div>
));
