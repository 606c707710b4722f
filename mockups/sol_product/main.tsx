/*
 * Mounts a mock wizard that leads from a product's details to its price and then its stock, with a
 * side view for other ways to sell. `state.view` decides which screen is shown and which entry of
 * `BARS` supplies the titles and the handlers that lead to the next view. Prices are held as text
 * in the shared state and parsed at each draw, so the profit and margin follow the typing. Leaving
 * the units view by its main button runs `saveWays`, while going back skips it.
 */
import {
  Button,
  bind,
  CODE_FIELD,
  Description,
  Field,
  Heading,
  Lines,
  Link,
  Photo,
  Primary,
  Select,
} from '../shared/controls.tsx';
import { Done, Footer, Screen, SideBar, TopBar } from '../shared/frame.tsx';
import { cedis, leading } from '../shared/numbers.ts';
import { mount } from '../shared/page.tsx';
import { DRINK } from '../shared/samples.ts';
import { marginText, saveWays, setScreen, state } from './state.ts';
import { Workbench } from './workbench.tsx';
import './page.css';

/**
 * The price screen quotes these constants, not what is typed into the fields of the first screen.
 */
const WATER = 'Nsupa Still Water 500ml';
const WATER_SKU = 'NSUPA500';

/**
 * The order must match the indexes given to `SideBar` below. The units view has no step of its own
 * and counts as part of the price, index 1.
 */
const STEPS = [
  { name: 'About the product', line: 'Photo, name and details' },
  { name: 'Set the price', line: 'One price or several ways to sell' },
  { name: 'Add stock', line: 'What is on your shelf now' },
];

const toPrice = () => setScreen('price');

/**
 * Keyed by `state.view`, so a new view needs an entry here. Each entry is spread into `TopBar`,
 * and `Buttons` reads the same handlers, which keeps both bars in agreement. The first view has
 * nothing to go back to, and the last has nothing to go on to.
 */
const BARS = {
  about: { title: 'Step 1: About product', next: 'Next', onBack: undefined, onNext: toPrice },
  price: {
    title: 'Step 2: Set the price',
    next: 'Continue',
    onBack: () => setScreen('about'),
    onNext: () => setScreen('stock'),
  },
  units: {
    title: 'Ways to sell & receive',
    back: (
      <>
        ← <span className="back-words">Back to price</span>
      </>
    ),
    next: 'Save',
    onBack: toPrice,
    onNext: saveWays,
  },
  stock: { title: 'Step 3: Add stock', onBack: toPrice },
};

const About = () => (
  <>
    <Heading title="About this product" line="Add the details that identify the item. You will set its price next." />
    <Photo>Add photo</Photo>
    <Field label="Product name" required defaultValue={WATER} placeholder={`e.g., ${DRINK}`} />
    <Description
      hint="Optional. Customers can see this online."
      defaultValue="Locally bottled still water."
      placeholder="e.g., Ice-cold 500ml bottle"
    />
    <Link aria-label="Choose category">•••</Link>
    <div className="pair">
      <Field label="SKU" {...CODE_FIELD} defaultValue={WATER_SKU} links={<Link>Generate</Link>} />
      <Field
        label="Barcode"
        {...CODE_FIELD}
        links={
          <>
            <Link>Generate</Link>
            <Link>Scan</Link>
          </>
        }
      />
      <Field label="Warn me when stock is low" type="number" min={0} defaultValue="10" />
      <Select label="Shelf life" options={['No expiry date', 'Expires on a date', 'Best before a date']} />
    </div>
    <Button className="fold-head">
      Shelves (optional) <span>▾</span>
    </Button>
  </>
);

function Price() {
  // An empty field counts as 0: a selling price of 3 with no cost shows a profit of GH₵3.00.
  const [sell, cost] = [leading(state.sell), leading(state.cost)];
  return (
    <>
      <div className="note">
        <Lines title={WATER} line={`SKU ${WATER_SKU}`} />
      </div>
      <Heading
        title="What does one bottle cost?"
        line="Set the regular price. You can add packs, crates or receiving units below."
      />
      <div className="card stack">
        <div className="row between">
          <b>Regular price</b> <span className="badge">1 Bottle</span>
        </div>
        <div className="pair large">
          <Field label="Selling price" required prefix="GH₵" {...bind(state, 'sell')} />
          <Field label="Cost price" links={<small>(optional)</small>} prefix="GH₵" {...bind(state, 'cost')} />
        </div>
        <p className="row between inset">
          <span>
            Profit <b>{cedis(sell - cost)}</b>
          </span>
          <span>
            Margin <b className="good">{marginText(sell, cost)}</b>
          </span>
          <span>
            Sold as <b>Bottle</b>
          </span>
        </p>
      </div>
      <div className="card stack">
        <Lines title="Does it also come another way?" line="Add a pack, case or supplier unit only if you use one." />
        <p className="note" aria-hidden="true">
          Bottle → Pack → Crate
        </p>
        {state.summary.length > 0 && (
          <>
            <span className="label">Set up for this product</span>
            <div className="row">
              {state.summary.map(({ id, text }) => (
                <span key={id} className="badge good">
                  {text}
                </span>
              ))}
            </div>
          </>
        )}
        <Button onPress={() => setScreen('units')}>Add ways to sell or receive</Button>
      </div>
    </>
  );
}

function Buttons() {
  const { view } = state;
  // The last view has no footer. Returning here also narrows `view`, so that TypeScript finds
  // `next` and `onNext` on every entry that is left.
  if (view === 'stock') return null;
  const { next, onBack, onNext } = BARS[view];
  // False outside the units view, where spreading it into `Footer` adds no props. It also serves
  // as the test for the button labels below, so in the units view they read "Cancel" and "Save
  // ways" instead of "Back" and the text from `BARS`.
  const note = view === 'units' && { title: 'Changes stay in this mock', line: 'Review each unit, then save.' };
  return (
    <Footer {...note}>
      <Button onPress={onBack}>{note ? 'Cancel' : 'Back'}</Button>
      <Primary onPress={onNext}>{note ? 'Save ways' : next}</Primary>
    </Footer>
  );
}

// The function is handed over once and runs again at each redraw, reading `state` afresh. Because
// it stays the same component, React keeps what its children hold, such as text in fields that are
// not bound to the state. `Workbench` is the exception: it exists only in the units view, so
// leaving that view discards its local state.
mount(() => {
  const { view } = state;
  return (
    <div className="page">
      <div className="columns">
        <SideBar steps={STEPS} current={{ about: 0, price: 1, units: 1, stock: 2 }[view]}>
          <Link>← Cancel & go back</Link>
        </SideBar>
        <div className="content">
          <TopBar {...BARS[view]} />
          <main>
            <Screen shown={view === 'about'}>
              <About />
            </Screen>
            <Screen shown={view === 'price'}>
              <Price />
            </Screen>
            {view === 'units' && (
              <Screen shown wide>
                <Workbench />
              </Screen>
            )}
            <Screen shown={view === 'stock'}>
              <Done
                title="Pricing is ready"
                line="The real flow continues to opening stock. Stock can be entered in Bottle, Pack or Crate and is converted to bottles."
              />
              <Button onPress={toPrice}>Review price</Button>
            </Screen>
          </main>
          <Buttons />
        </div>
      </div>
    </div>
  );
});
