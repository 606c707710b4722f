/*
 * Builds the grok_product wizard page and mounts it. The render callback reads state.view, looks
 * up that view's texts and step, and marks the matching screen as shown; the top bar and footers
 * hand their presses to goNext and goBack, which decide from the same view where to go. Price,
 * Units and Stock all work on the one base unit and pack list held in the state module, so a price
 * typed on one screen is what the next one reads.
 */
import { Button, bind, Chip, Field, Group, Heading, Lines, Link, Primary } from '../shared/controls.tsx';
import { Done, Footer, readyLine, Screen, SideBar, saveState, TopBar } from '../shared/frame.tsx';
import { amount } from '../shared/numbers.ts';
import { mount } from '../shared/page.tsx';
import { UnitCard } from '../shared/unit-card.tsx';
import { CountRow, catalogHint, MarginBadge, marginOf, UnitChain, UnitSearch } from '../shared/unit-pieces.tsx';
import { quickPicks, type Unit } from '../shared/units.ts';
import { About } from './about.tsx';
import {
  addPack,
  CATALOG,
  goBack,
  goNext,
  openUnits,
  rules,
  sayNothingWritten,
  show,
  state,
  syncPackAutos,
} from './state.ts';
import './page.css';

/**
 * Keyed by view, so a new view needs an entry here before the page can draw it. The price and uom
 * views share step 1: setting up units is a detour within pricing, and the side bar stays on the
 * same step.
 */
const SCREENS = {
  about: { step: 0, title: 'Step 1: About product', next: 'Next' },
  price: { step: 1, title: 'Step 2: Price', next: 'Continue' },
  uom: { step: 1, title: 'Units & pricing', next: 'Save' },
  stock: { step: 2, title: 'Step 3: Stock', next: 'Finish' },
};

const STEPS = [
  { name: 'Step 1: About the product', line: 'Photo, name, and description' },
  { name: 'Step 2: Price', line: 'What you charge — packs optional' },
  { name: 'Step 3: How many you have', line: 'What is on your shelf now' },
];

/**
 * Taken once at load, so these names stay right only while the state module changes the base and
 * the pack array in place. Assigning a new object to state.base or state.packs would leave this
 * page drawing the old ones. The view, name and savedUom are replaced outright and must be read
 * through state.
 */
const { base, packs } = state;
const nameOf = (pack: Unit) => `${pack.name} (${pack.qty}×)`;

function Price() {
  // Saving the units view counts as having units even when no pack was added, so the chain then
  // shows the base alone.
  const hasUnits = state.savedUom || packs.length > 0;
  // Both fields write straight to the base unit. Passing syncPackAutos lets packs without a manual
  // price follow it; it has to be called without an argument here, since its parameter would
  // replace the full pack list.
  const field = (kind: 'sell' | 'cost') => ({ prefix: '₵', placeholder: '0.00', ...bind(base, kind, syncPackAutos) });
  return (
    <>
      <Heading
        title="What do you charge?"
        line={`Price for one ${base.name.toLowerCase()}. Packs and cases are optional.`}
      />
      <div className="pair large">
        <Field label="Selling price" required {...field('sell')} />
        <Field label="Cost price (optional)" {...field('cost')} />
      </div>
      {marginOf(base) && <MarginBadge of={base} />}
      {amount(base.sell) > 0 && <small>Tax breakdown appears here in the live app when the shop has tax on.</small>}
      <div className="card stack">
        <Lines
          title="Also sell a pack or case?"
          line="Most shops skip this. Open it only for packs, crates, or different till vs online prices."
        />
        {hasUnits && <p className="inset">{[`${base.name} (base)`, ...packs.map(nameOf)].join(' → ')}</p>}
        <Link onPress={openUnits}>{hasUnits ? 'Edit units →' : 'Set up packs →'}</Link>
      </div>
    </>
  );
}

function Units() {
  // The base comes first, so its card leads. The same list goes to the quick picks and the search,
  // which need to know the names in use.
  const units = [base, ...packs];
  // Renames the base and leaves its id and prices alone. Going through rules.edit marks the units
  // as unsaved.
  const pickBase = (name: string) => rules.edit(() => Object.assign(base, { name }));
  return (
    <>
      <UnitChain base={base} packs={packs} nameOf={nameOf} />
      <Group label="Base unit" hint={catalogHint(CATALOG.length)}>
        <UnitSearch catalog={CATALOG} label="Search units" current={base.name} onPick={pickBase} />
      </Group>
      {units.map((unit) => (
        <UnitCard key={unit.id} unit={unit} rules={rules} base={base} packs={packs} />
      ))}
      <div className="row">
        {quickPicks(['Pack', 'Crate', 'Carton'], units).map((name) => (
          <Chip key={name} onPress={() => addPack(name)}>
            + {name}
          </Chip>
        ))}
      </div>
      <UnitSearch
        catalog={CATALOG}
        without={units}
        label="Add another unit"
        onPick={addPack}
        entered={(text, match) => match ?? text}
      />
    </>
  );
}

/**
 * Shows one count row for the base and one for each pack with sellOn set. A product without a name
 * is called 'Your product' in the ready line.
 */
const Stock = () => (
  <>
    <Done title="Product saved!" line={readyLine(state.name || 'Your product')} />
    <CountRow title={`${base.name} (base)`} />
    {packs.map(({ id, name, qty, sellOn }) => sellOn && <CountRow key={id} title={`${name} (${qty}× ${base.name})`} />)}
    <Primary onPress={sayNothingWritten}>Save and finish</Primary>
    <Button onPress={sayNothingWritten}>Skip — add stock later</Button>
  </>
);

// The uom view has a footer of its own with the save state, about and price share the plain one,
// and stock gets none because its screen carries its own closing buttons.
mount(() => {
  const { view } = state;
  const { step, title, next } = SCREENS[view];
  return (
    <div className="page">
      <div className="columns">
        <SideBar steps={STEPS} current={step}>
          <Button onPress={sayNothingWritten}>← Cancel & Go Back</Button>
        </SideBar>
        <div className="content">
          <TopBar title={title} next={next} onBack={goBack} onNext={goNext} />
          <main>
            <Screen shown={view === 'about'}>
              <About />
            </Screen>
            <Screen shown={view === 'price'}>
              <Price />
            </Screen>
            <Screen shown={view === 'uom'} wide>
              <Units />
            </Screen>
            <Screen shown={view === 'stock'}>
              <Stock />
            </Screen>
          </main>
          {view === 'uom' && (
            <Footer title={saveState(!state.savedUom)} line="Save when you’re ready.">
              <Button onPress={() => show('price')}>Cancel</Button>
              <Primary onPress={goNext}>Save units</Primary>
            </Footer>
          )}
          {(view === 'about' || view === 'price') && (
            <Footer>
              <Button onPress={goBack}>Back</Button>
              <Primary onPress={goNext}>{next}</Primary>
            </Footer>
          )}
        </div>
      </div>
    </div>
  );
});
