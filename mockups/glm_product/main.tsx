/*
 * Shows a product form with four views spread over three steps, because pricing has a second view
 * for units. The current view in the state selects a row of SCREENS, and that row supplies the
 * step, the title and the button texts. Moves go through go, next and back, which change the view
 * and scroll to the top. Picking a pack stores it and refreshes a suggested price from the selling
 * price. Saving and leaving end in a message.
 */
import {
  Button,
  bind,
  Chip,
  CODE_FIELD,
  Description,
  Field,
  Group,
  Heading,
  Input,
  Lines,
  Link,
  Photo,
  Primary,
  SwitchRow,
} from '../shared/controls.tsx';
import { Done, Footer, Progress, readyLine, Screen, SideBar, TopBar } from '../shared/frame.tsx';
import { amount, cedis } from '../shared/numbers.ts';
import { mount, scrollToTop } from '../shared/page.tsx';
import { BRAND, DRINK, DRINK_SKU } from '../shared/samples.ts';
import { MarginBadge } from '../shared/unit-pieces.tsx';
import { UnitsPicture } from './units-picture.tsx';
import './page.css';

/**
 * Steps count from 0 here and serve as indexes into STEPS. The price and units views share step 1,
 * so progress stands still between them. The units view has no next text, which drops the footer:
 * that view brings its own buttons.
 */
const SCREENS = {
  about: { step: 0, title: 'Step 1: About product', back: 'Catalog', next: 'Next' },
  price: { step: 1, title: 'Step 2: Set your price', back: 'Step 1', next: 'Continue' },
  units: { step: 1, title: 'Units & pricing', back: 'Step 2', next: undefined },
  stock: { step: 2, title: 'Step 3: Stock', back: 'Step 2', next: 'Finish' },
};
/**
 * Taken from the keys of SCREENS, so the compiler rejects a view that has no row there.
 */
type View = keyof typeof SCREENS;

/**
 * Pieces in each pack, used as the multiplier for the suggested price.
 */
const QUICK_PACKS = { Pack: 6, Carton: 12, Case: 24 };

/**
 * Prices stay as text, as typed, and are turned into numbers where they are used. The packs map a
 * name to its number of pieces, and their insertion order matters to lastPack. The suggested price
 * shows a dash until a pack is added.
 */
const state = {
  view: 'about' as View,
  shelves: false,
  sell: '200.00',
  cost: '180.00',
  packs: new Map<string, number>(),
  autoPrice: '—',
};

function go(view: View) {
  state.view = view;
  scrollToTop();
}

const leave = () => alert('Mock — would return to catalog');

/**
 * The about view leads to price, and both price and units lead on to stock, so units never have to
 * be visited. From stock the message appears and the view stays.
 */
function next() {
  if (state.view === 'stock') alert('Mock — product created, returning to catalog');
  else go(state.view === 'about' ? 'price' : 'stock');
}

/**
 * Units and stock both return to price, even when stock was reached from units; price returns to
 * about, and about leaves the form.
 */
function back() {
  if (state.view === 'about') leave();
  else go(state.view === 'price' ? 'about' : 'price');
}

/**
 * The pack added last, or undefined when there are none. A Map keeps the place of a key that is
 * set again: after Pack, Carton and Pack once more, Carton is still the last.
 */
const lastPack = () => [...state.packs].at(-1);

/**
 * Runs after a pack is added and when the selling price changes. With 200.00 and a pack of 6 the
 * suggestion is the amount for 1200. Without a pack the quantity defaults to 0, and then, or when
 * the price is not above 0, the previous text stays.
 */
function updateTeaserPrice() {
  const [, quantity = 0] = lastPack() ?? [];
  if (quantity > 0 && amount(state.sell) > 0) state.autoPrice = cedis(amount(state.sell) * quantity);
}

/**
 * The pack has to be stored first, since updateTeaserPrice reads its quantity back from the map.
 */
function addPack(name: string, quantity: number) {
  state.packs.set(name, quantity);
  updateTeaserPrice();
}

/**
 * The order must match the step numbers in SCREENS, because the progress text looks up its name by
 * that index. The second entry opens the price view, also when the units view is current.
 */
const STEPS = [
  { name: 'About the product', line: 'Photo, name, description', onPress: () => go('about') },
  { name: 'Set your price', line: 'Selling & cost — packs optional', onPress: () => go('price') },
  { name: 'How many you have', line: 'What is on your shelf now', onPress: () => go('stock') },
];

/**
 * The shelves switch is the one control here that is kept in the state; the text fields start from
 * sample values, and the shelf life chips have no handler.
 */
const About = () => (
  <>
    <Heading
      title="About this product"
      line="Add a photo, name, and description. You'll set the price on the next step."
    />
    <Photo>Add Photo</Photo>
    <Field label="Product Name" required defaultValue={DRINK} placeholder={`e.g., ${DRINK}`} />
    <div className="note stack">
      <small>Similar products in this store</small>
      <Lines title={`${BRAND} Cola 500ml can`} line="KOL-COLA-CAN · GH₵3.00" />
      <Lines title={`${BRAND} Cola 1.5L`} line="KOL-COLA-BIG · GH₵6.50 · Inactive" />
    </div>
    <Description
      hint="Optional. Customers can see this online."
      placeholder="e.g., Ice-cold 500ml bottle"
      defaultValue="Ice-cold 500ml bottle, perfect for the Accra heat."
    />
    <div className="pair">
      <Field label="SKU" {...CODE_FIELD} defaultValue={DRINK_SKU} links={<Link>Generate</Link>} />
      <Field
        label="Barcode"
        {...CODE_FIELD}
        defaultValue="8472 9103"
        links={
          <>
            <Link>Generate</Link>
            <Link>☰ Scan</Link>
          </>
        }
      />
    </div>
    <Field label="Warn me when stock is low" defaultValue="10" inputMode="numeric" />
    <Group label="Shelf life (optional)" hint="Best before / expiry tracking. Leave off if it never goes bad.">
      <div className="row">
        {['Off', 'Sell by', 'Best before', 'Expiry'].map((kind) => (
          <Chip key={kind} on={kind === 'Off'}>
            {kind}
          </Chip>
        ))}
      </div>
    </Group>
    <SwitchRow
      title="Shelves (Optional)"
      line="Group this product on a shelf label."
      on={state.shelves}
      onPress={() => Object.assign(state, { shelves: !state.shelves })}
    />
  </>
);

/**
 * The selling price passes updateTeaserPrice to its binding, while the cost does not, as the
 * suggestion depends on the selling price alone. The row with the suggested price appears once a
 * pack exists, and names the last one.
 */
function Price() {
  const pack = lastPack();
  const openUnits = () => go('units');
  return (
    <>
      <Heading
        title="Set your price"
        line="What does one Piece sell for, and what does it cost you? You can add packs or cases below — most shops skip that."
      />
      <div className="pair large">
        <Field label="Selling price" required prefix="GH₵" {...bind(state, 'sell', updateTeaserPrice)} />
        <Field label="Cost price (optional)" prefix="GH₵" {...bind(state, 'cost')} />
      </div>
      <MarginBadge of={state} suffix=" margin" />
      <div className="card stack">
        <Lines
          title="Sell in packs or cases?"
          line="Add a larger unit only if customers buy more than one at a time. You can set a separate price per pack."
        />
        <div className="row">
          {Object.entries(QUICK_PACKS).map(([name, quantity]) => (
            <Chip key={name} onPress={() => addPack(name, quantity)}>
              + {name}
            </Chip>
          ))}
          <Chip onPress={openUnits}>More units…</Chip>
        </div>
        <Link onPress={openUnits}>Advanced units & pricing →</Link>
        {pack && (
          <div className="row between inset">
            <b>
              Piece · base → {pack[0]} ({pack[1]}×)
            </b>
            <span>Auto price: {state.autoPrice}</span>
            <Link onPress={openUnits}>Edit details</Link>
          </div>
        )}
        <small>Optional — skip this and your product sells as single pieces. You can come back later.</small>
      </div>
    </>
  );
}

// The view is read inside the function, so each render sees the current one. Progress counts the
// step as reached and rounds down: 33, 66 and 100 percent. The stock view replaces its footer
// text, so Finish in the top bar and Save and finish below both call next.
mount(() => {
  const { view } = state;
  const screen = SCREENS[view];
  return (
    <div className="page">
      <div className="columns">
        <SideBar steps={STEPS} current={screen.step}>
          <Button onPress={leave}>← Cancel & Go Back</Button>
          <small>
            GLM redesign mock · HTML only. Step 1 keeps the existing layout but drops price. Step 2 is the new
            simple-pricing screen with an unintimidating door into Units of Measure.
          </small>
        </SideBar>
        <div className="content">
          <TopBar title={screen.title} back={`‹ ${screen.back}`} next={screen.next} onBack={back} onNext={next} />
          <Progress
            percent={Math.floor(((screen.step + 1) * 100) / 3)}
            text={`Step ${screen.step + 1} of 3: ${STEPS[screen.step]?.name}`}
          />
          <main>
            <Screen shown={view === 'about'}>
              <About />
            </Screen>
            <Screen shown={view === 'price'}>
              <Price />
            </Screen>
            <Screen shown={view === 'units'}>
              <UnitsPicture onLeave={back} />
            </Screen>
            <Screen shown={view === 'stock'}>
              <Done title="Product saved!" line={readyLine(DRINK)} />
              <Input className="count" aria-label="Stock count" inputMode="numeric" defaultValue="0" />
              <Primary>Save and finish</Primary>
              <Button>Skip — add stock later</Button>
            </Screen>
          </main>
          {screen.next && (
            <Footer>
              <Button onPress={back}>Back</Button>
              <Primary onPress={next}>{view === 'stock' ? 'Save and finish' : screen.next}</Primary>
            </Footer>
          )}
        </div>
      </div>
    </div>
  );
});
