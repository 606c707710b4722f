/*
 * Draws the screens of the four steps: product details, base price, ways to sell and opening
 * stock. Prices and units live in the shared state and change through functions from state.ts, so
 * typing a base price also refills the automatic pack prices. Fields that have just a defaultValue
 * keep their text in the browser's input instead. Component state serves two short-lived things,
 * the open unit picker and the stock counts.
 */
import { mdiLockOutline } from '@mdi/js';
import { useState } from 'react';
import { sumBy } from '#lib/values.ts';
import {
  Button,
  bind,
  Chip,
  classes,
  Description,
  Field,
  Group,
  Heading,
  Icon,
  Lines,
  Link,
  Photo,
  Primary,
  Select,
} from '../shared/controls.tsx';
import { Done } from '../shared/frame.tsx';
import { amount, cedis, money, plural, signedPercent } from '../shared/numbers.ts';
import { DRINK, DRINK_BARCODE } from '../shared/samples.ts';
import { CountRow, catalogHint, marginOf, UnitChain, UnitSearch } from '../shared/unit-pieces.tsx';
import { isBase, type PriceKind, quickPicks, type Unit } from '../shared/units.ts';
import { addUnit, base, CATALOG, productName, set, setBaseUnit, setView, state, units } from './state.ts';
import { UnitCard } from './unit-card.tsx';

/**
 * Prices include 15% tax, so dividing by this gives the part without it: 200 / 1.15 is about
 * 173.91. The sentence in Price spells out the 15% separately and has to change along with this
 * number.
 */
const VAT_FACTOR = 1.15;

/**
 * Each run of characters other than A-Z and 0-9 becomes one hyphen, and a hyphen at either end is
 * dropped, so 'Fizzy Drink 500ml' gives 'FIZZY-DRINK-500ML'. Accented letters count as separators
 * too: 'Café' gives 'CAF'.
 */
function generateSku() {
  const code = state.name
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
  // A name without any usable character leaves an empty code, hence the fallback word. Assigning
  // to state is enough here, because the Link that runs this function redraws after the press.
  state.sku = (code || 'PRODUCT').slice(0, 18);
}

/**
 * Name and SKU are bound to state because the price screen shows them as well. The other fields
 * are uncontrolled, so their contents survive a change of step only because Screen hides this
 * component rather than unmounting it.
 */
export const About = () => (
  <div className="card stack">
    <Heading title="About the product" line="Basic product details for your store catalog and online marketplace." />
    <Photo label="Product photos" hint="Upload a clean pack shot">
      Add photo <small>PNG or JPG, up to 5 MB</small>
    </Photo>
    <Field label="Product name" required placeholder={`e.g., ${DRINK}`} {...bind(state, 'name')} />
    <Description
      hint="Optional. Visible to online shoppers."
      placeholder="e.g., Ice-cold refreshing carbonated soft drink 500ml bottle"
    />
    <div className="pair">
      <Select label="Category" options={['Beverages & Drinks', 'Groceries & Snacks', 'Personal Care']} />
      <Field label="Low stock warning threshold" type="number" min={0} defaultValue="10" />
    </div>
    <div className="pair">
      <Field
        label="SKU"
        placeholder="Optional SKU code"
        {...bind(state, 'sku')}
        links={<Link onPress={generateSku}>Generate</Link>}
      />
      <Field
        label="Barcode"
        inputMode="numeric"
        placeholder="Optional barcode"
        defaultValue={DRINK_BARCODE}
        links={
          <>
            <Link>Generate</Link>
            <Link>Scan</Link>
          </>
        }
      />
    </div>
    <Select
      label="Shelf life / expiry (optional)"
      options={['No expiration tracking required', 'Has expiration date', 'Has best-before date']}
    />
  </div>
);

/**
 * Names the base unit and offers a picker to change it. The picker's onOutside handler ignores the
 * element with the id 'change': otherwise a press on that link could close the picker first and
 * then toggle it open again. The id has to stay the same in both places.
 */
function BaseLine() {
  const [isPicking, setPicking] = useState(false);
  // Only the name of the base object changes; its price, tiers and id stay. The picker closes
  // after the choice.
  function pick(name: string) {
    setBaseUnit(name);
    setPicking(false);
  }
  return (
    <>
      <div className="row">
        <Icon path={mdiLockOutline} /> You're pricing one <b>{base.name}</b>
        <Link id="change" aria-expanded={isPicking} onPress={() => setPicking(!isPicking)}>
          Change
        </Link>
      </div>
      {isPicking && (
        <div>
          <UnitSearch
            catalog={CATALOG}
            without={units}
            label="Search base units"
            placeholder="Search units"
            current={base.name}
            takesFocus
            onPick={pick}
            onOutside={({ id }) => id !== 'change' && setPicking(false)}
          />
          <small>{catalogHint(CATALOG.length)}</small>
        </div>
      )}
    </>
  );
}

/**
 * Parts whose condition fails are false and get filtered out, so a pack without a price or tiers
 * shows just its size, starting with 'Carton = 24' for a carton of 24.
 */
const pillOf = ({ name, qty, sell, tiers }: Unit) =>
  [
    `${name} = ${qty} ${plural(base.name)}`,
    amount(sell) > 0 && cedis(amount(sell)),
    tiers.length > 0 && `${tiers.length} bulk`,
  ]
    .filter(Boolean)
    .join(' · ');

/**
 * Gives both price fields of the base unit the same behaviour, with kind as the key that is read
 * and written.
 */
const priceField = (kind: PriceKind) => ({
  prefix: 'GH₵',
  placeholder: '0.00',
  value: base[kind],
  // The text is stored as typed, even half finished, and set recalculates the automatic pack
  // prices at each keystroke.
  onText: (text: string) => set(base, { [kind]: text }),
  // Formatting waits until the field is left. An amount of zero is kept as typed, so an emptied
  // field stays empty instead of turning into a formatted zero.
  onLeave: (text: string) => amount(text) !== 0 && set(base, { [kind]: money(amount(text)) }),
});

export function Price() {
  // When margin is null the panel says 'Not set' and takes neither colour class. A profit of
  // exactly zero counts as 'good'.
  const [margin, sell] = [marginOf(base), amount(base.sell)];
  return (
    <>
      <div className="note">
        <Lines title={productName()} line={`SKU ${state.sku.trim() || 'Auto-generated'}`} />
      </div>
      <Heading title="What do you charge?" line="Two numbers and you're done. Cartons and boxes are optional." />
      <div className="card stack">
        <BaseLine />
        <div className="pair large">
          <Field label="Selling price" required {...priceField('sell')} />
          <Field label="Cost price (optional)" {...priceField('cost')} />
        </div>
        <div className={classes('pair inset', margin !== null && (margin.profit < 0 ? 'bad' : 'good'))}>
          <Lines line="Profit margin" title={margin ? signedPercent(margin.percent) : 'Not set'} />
          <Lines line={`Profit per ${base.name.toLowerCase()}`} title={margin ? cedis(margin.profit) : 'Not set'} />
        </div>
        <small>
          {sell > 0
            ? `VAT 15% included · customers pay ${cedis(sell)} · you keep ${cedis(sell / VAT_FACTOR)}`
            : 'Tax is added from your outlet settings once you enter a price.'}
        </small>
      </div>
      <p className="muted">Most shops stop here. You can add cartons or boxes any time from the product page.</p>
      <div className="card stack">
        <Lines
          title="Also sell in cartons or boxes?"
          line="Set the carton or box size once and we price it for you. Add bulk discounts or online-only units if you need them."
        />
        <Button onPress={() => setView('uom')}>{units.length > 0 ? 'Edit units' : 'Set up units'}</Button>
        {units.length > 0 && (
          <div className="row">
            {units.map((unit) => (
              <span key={unit.id} className="badge">
                {pillOf(unit)}
              </span>
            ))}
            <span className="badge dashed">Tap "Set up units" to edit</span>
          </div>
        )}
      </div>
    </>
  );
}

export function Units() {
  // A fresh array for drawing and for telling the pickers which units are in use. Adding a pack
  // means pushing to units through addUnit; pushing to this copy would be lost at the next render.
  const all = [base, ...units];
  return (
    <>
      <Heading
        title="How do you sell this product?"
        line="Your base unit is ready. Add only the larger units your shop uses."
      />
      <p className="note">
        Nothing else is added for you. Choose a carton, box, or other larger unit below when you need one.
      </p>
      <UnitChain
        base={base}
        packs={units}
        missing="Not set"
        nameOf={({ name, qty }) => (amount(qty) > 0 ? `${name} (${amount(qty)}×)` : name)}
      />
      <Group label="Base unit" hint={catalogHint(CATALOG.length)}>
        <UnitSearch
          catalog={CATALOG}
          without={units}
          label="Search base unit catalog"
          placeholder={base.name}
          current={base.name}
          onPick={setBaseUnit}
        />
      </Group>
      <Lines title="How you sell it" line="One card per unit. Tap a line to open it." />
      {all.map((unit) => (
        <UnitCard key={unit.id} unit={unit} />
      ))}
      <Lines title="Add a bigger unit" line="Quick picks, or search the full Overdeck catalog." />
      <div className="row">
        {quickPicks([...state.recent, 'Carton', 'Box', 'Case', 'Crate', 'Dozen'], all).map((name) => (
          <Chip key={name} onPress={() => addUnit(name)}>
            Add {name}
          </Chip>
        ))}
      </div>
      <UnitSearch
        catalog={CATALOG}
        without={all}
        label="Search for another unit"
        placeholder="Add another unit"
        onPick={addUnit}
        entered={(text) => text}
      />
    </>
  );
}

/**
 * Takes a count per unit and adds them up in base units. With a base size of 1, 3 cartons of 24
 * and 5 pieces make 3 × 24 + 5 × 1 = 77.
 */
export function OpeningStock() {
  // The unit object itself is the key, so renaming a unit doesn't lose its count. Each entry goes
  // into a copy of the Map, because React ignores a state update that hands back the same object.
  // The counts last only as long as the step is shown, since main.tsx unmounts this component when
  // the view changes.
  const [counts, setCounts] = useState(new Map<Unit, number>());
  // The base is listed whatever its flags say; a pack drops out when it is neither bought nor
  // sold.
  const lines = [base, ...units.filter(({ buy, sellOn }) => buy || sellOn)];
  // An empty, zero or negative size counts as 1, so that a count entered for such a unit still
  // adds to the total.
  const factorOf = ({ qty }: Unit) => Math.max(0, amount(qty)) || 1;
  // The sum is rounded to six decimals when shown, which hides floating-point residue: 3 × 0.1 is
  // 0.30000000000000004 and appears as 0.3. Number then drops the trailing zeros that toFixed
  // adds.
  const total = sumBy([...counts], ([unit, count]) => count * factorOf(unit));
  return (
    <>
      <Done
        title="Add opening stock"
        line={`${productName()} is ready. Count stock in any unit you set up. Tavo converts it to the smallest unit.`}
      />
      {lines.map((unit) => (
        <CountRow
          key={unit.id}
          title={unit.name}
          name={`Opening stock in ${unit.name}`}
          line={isBase(unit) ? 'Base unit' : `${factorOf(unit)} × ${plural(base.name)}`}
          onText={(text) => setCounts(new Map(counts).set(unit, amount(text)))}
        />
      ))}
      <b className="note" aria-live="polite">
        Total {Number(total.toFixed(6))} {plural(base.name).toLowerCase()} on the shelf
      </b>
      <Primary>Save and finish</Primary>
      <Button>Skip and add stock later</Button>
    </>
  );
}
