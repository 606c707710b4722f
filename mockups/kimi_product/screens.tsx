/*
 * Supplies the four screens of the kimi_product wizard. Details is a form whose values go nowhere,
 * with toasts in place of the camera, scanner and generators. Pricing edits state.simple, which
 * onSimpleMoney copies to the base unit, while Units edits the base and packs directly through
 * rules. Once the units are saved, Pricing swaps its invitation for a summary and Stock begins to
 * count packs as well as the base.
 */
import { useState } from 'react';
import { sumBy } from '#lib/values.ts';
import {
  Button,
  bind,
  Chip,
  CODE_FIELD,
  chevron,
  classes,
  Description,
  Field,
  Fold,
  Group,
  Heading,
  Input,
  Lines,
  Link,
  Photo,
  Primary,
  ToggleChip,
} from '../shared/controls.tsx';
import { Done, readyLine } from '../shared/frame.tsx';
import { amount, money, plural, whole } from '../shared/numbers.ts';
import { DRINK } from '../shared/samples.ts';
import { UnitCard } from '../shared/unit-card.tsx';
import { CountRow, catalogHint, marginOf, UnitChain, UnitSearch } from '../shared/unit-pieces.tsx';
import { quickPicks, type Unit } from '../shared/units.ts';
import { addPack, CATALOG, go, onSimpleMoney, pickBase, rules, state, toast } from './state.ts';

/**
 * These two are changed in place by the state module, so one lookup at load is enough. The simple
 * prices and the recent names are replaced by new objects, so they must be read through state on
 * each render.
 */
const { base, packs } = state;
/**
 * One plus the 21.9% named in the pricing note. Dividing a price that includes tax by it gives the
 * price before tax: 25.00 / 1.219 is about 20.51, so about 4.49 of it is tax.
 */
const TAX_FACTOR = 1.219;

/**
 * Returns a handler instead of showing the toast, so it can be called while rendering and the
 * message waits for the press.
 */
const says = (text: string) => () => toast(`${text} (mock)`);

/**
 * Each label doubles as its key, so a list must not hold the same label twice. Nothing is reported
 * back to the screen that uses it.
 */
const Toggles = ({ labels }: { labels: string[] }) => (
  <div className="row">
    {labels.map((label) => (
      <ToggleChip key={label}>{label}</ToggleChip>
    ))}
  </div>
);

/**
 * The fields start from default values and are not bound to state, so nothing typed here reaches
 * the other screens. Stock names the sample drink whatever stands in the name field.
 */
export const Details = () => (
  <>
    <Heading
      title="About this product"
      line="Add a photo, name, and description. You set the price on the next screen."
    />
    <Photo onPress={says('Camera / gallery picker')}>Add Photo</Photo>
    <Field label="Product Name" required defaultValue={DRINK} placeholder={`e.g., ${DRINK}`} />
    <Description
      hint="Optional. Customers can see this online."
      defaultValue="Ice-cold 500ml bottle"
      placeholder="e.g., Ice-cold 500ml bottle"
    >
      <Link title="Set category yourself (requires network)" onPress={says('Category wizard')}>
        •••
      </Link>
    </Description>
    <div className="pair">
      <Field label="SKU" {...CODE_FIELD} links={<Link onPress={says('SKU generated')}>Generate</Link>} />
      <Field
        label="Barcode"
        {...CODE_FIELD}
        links={
          <>
            <Link onPress={says('Barcode generated')}>Generate</Link>
            <Link onPress={says('Barcode scanner')}>⌗ Scan</Link>
          </>
        }
      />
    </div>
    <Field label="Warn me when stock is low" inputMode="numeric" defaultValue="10" />
    <Group
      label="Shelf life (optional)"
      hint="Leave blank if this product has no sell-by, best-before, expiry, or use-by date."
    >
      <Toggles labels={['Sell by', 'Best before', 'Expiry', 'Use by']} />
      <Input aria-label="Shelf life date" placeholder="YYYY-MM-DD (optional)" />
    </Group>
    <Fold head={(isOpen) => `Shelves (Optional) ${chevron(isOpen)}`}>
      <Toggles labels={['Drinks', 'Snacks', 'Toiletries', 'Counter top']} />
    </Fold>
  </>
);

/**
 * Shown on the pricing screen until the units have been saved once. The badges are only examples
 * and do nothing when pressed; the button is the way in.
 */
const PacksEntry = () => (
  <div className="card stack entry">
    <div className="row">
      <b>Sell in packs or cases?</b> <span className="badge">Optional</span>
    </div>
    <p className="muted">
      Add a pack, say how many are inside — prices fill in from your single price. Change anything you like.
    </p>
    <div className="row">
      {['Pack of 6', 'Crate of 24', 'Wholesale tiers', 'Online vs till'].map((example) => (
        <span key={example} className="badge">
          {example}
        </span>
      ))}
    </div>
    <Button onPress={() => go('uom')}>Set up packs & units</Button>
  </div>
);

function PricingSummary() {
  // The base is always counted, so there is at least one way to sell and the singular text covers
  // exactly that case. Packs that are bought but not sold are left out here, though Stock counts
  // them.
  const ways = [base, ...packs.filter((pack) => pack.sellOn)];
  // A quantity above one joins the name, as in 'Crate of 24'. A blank price parses to NaN, which
  // fails the >= 0 test and shows a dash, while a price of zero is still shown as money.
  return (
    <div className="card stack">
      <div className="row between">
        <Lines
          title="✓ Packs & units set up"
          line={ways.length === 1 ? '1 way to sell' : `${ways.length} ways to sell`}
        />
        <Button onPress={() => go('uom')}>Edit packs & units</Button>
      </div>
      <div className="row">
        {ways.map(({ id, name, qty, sell }) => (
          <div key={id} className="inset">
            <Lines
              title={amount(qty) > 1 ? `${name} of ${amount(qty)}` : name}
              line={`GH₵ ${Number.parseFloat(sell) >= 0 ? money(amount(sell)) : '—'}`}
            />
          </div>
        ))}
      </div>
    </div>
  );
}

export function Pricing() {
  const sell = amount(state.simple.sell);
  // Stays undefined when no margin can be worked out. The card then shows a dash, and the tone
  // falls back to zero, which counts as good.
  const percent = marginOf(state.simple)?.percent;
  // The binding is made anew on each render because saveUom puts a new object in state.simple; one
  // kept from earlier would write to the old object. onSimpleMoney then carries the typed price to
  // the base and the packs.
  const field = (kind: 'sell' | 'cost') => ({
    prefix: '₵',
    placeholder: '0.00',
    ...bind(state.simple, kind, onSimpleMoney),
  });
  return (
    <>
      <Heading title="Pricing" line="What does one sell for? That's all you need to continue." />
      <div className="card stack">
        <Lines title="One at a time" line="Price for a single item — the smallest thing you sell." />
        <div className="pair large">
          <Field label="Selling Price" required {...field('sell')} />
          <Field label="Cost price (optional)" {...field('cost')} />
        </div>
      </div>
      {sell > 0 && (
        <div className="card">
          <div className="row between">
            <b>Profit Margin Estimation</b>
            <b className={classes('margin', (percent ?? 0) < 0 ? 'bad' : 'good')}>
              {percent === undefined ? '—' : `${percent.toFixed(2)}%`}
            </b>
          </div>
          <small>VAT & levies (21.9%): GH₵ {money(sell - sell / TAX_FACTOR)} included in the selling price.</small>
        </div>
      )}
      {state.uomConfigured ? <PricingSummary /> : <PacksEntry />}
    </>
  );
}

/**
 * Picking or adding a name can be refused, and pickBase and addPack answer with true or false to
 * tell the search. Empty search text is passed on as it is, and addPack turns it down without a
 * toast.
 */
export function Units() {
  const units = [base, ...packs];
  // Recent names lead, then three common ones, then the whole catalog. A name can stand here more
  // than once: at the start Crate is in all three parts. The chips use the name as their key, so
  // quickPicks has to give each name once.
  const pool = [...state.recent, 'Pack', 'Crate', 'Carton', ...CATALOG.map(({ name }) => name)];
  return (
    <>
      <UnitChain
        base={base}
        packs={packs}
        nameOf={({ name, qty }) => `${name} (${amount(qty) > 0 ? amount(qty) : '—'}×)`}
      />
      <Group
        label="Base unit"
        links={<small>{catalogHint(CATALOG.length)}</small>}
        hint="The smallest thing you sell — every other unit is a multiple of it."
      >
        <UnitSearch
          catalog={CATALOG}
          label="Search units"
          placeholder={base.name}
          current={base.name}
          onPick={pickBase}
        />
      </Group>
      {units.map((unit) => (
        <UnitCard key={unit.id} unit={unit} rules={rules} base={base} packs={packs} />
      ))}
      {packs.length === 0 && (
        <div className="card">
          <Lines
            title={`You sell one ${base.name.toLowerCase()} at a time — perfectly fine.`}
            line="Add a pack below only if you sell multiples in one go."
          />
        </div>
      )}
      <Lines title="Add larger unit" line="Quick picks, or search the full Overdeck catalog" />
      <div className="row">
        {quickPicks(pool, units).map((name) => (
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
        entered={(text, match) => text && (match ?? text)}
      />
    </>
  );
}

export function Stock() {
  // Holds the typed text by unit id, not by name. Each change copies the other entries, so typing
  // in one row leaves the rest as they were.
  const [counts, setCounts] = useState<Record<string, string>>({});
  // Before the units are saved only the base is counted, so sample or half-edited packs do not
  // show up in the stock step. Afterwards a pack needs to be bought or sold to get a row.
  const units = [base, ...packs.filter(({ buy, sellOn }) => state.uomConfigured && (buy || sellOn))];
  // A blank or non-positive quantity counts as one, so such a unit still adds its count to the
  // total.
  const factorOf = ({ qty }: Unit) => (amount(qty) > 0 ? amount(qty) : 1);
  // The total is in base units: 3 singles and 2 crates of 24 give 3 + 48 = 51. A row without any
  // entry yet goes in as an empty string.
  const stockTotal = sumBy(units, (unit) => whole(counts[unit.id] ?? '') * factorOf(unit));
  return (
    <>
      <Done title="Product saved!" line={readyLine(DRINK)} />
      {units.map((unit) => (
        <CountRow
          key={unit.id}
          title={plural(unit.name)}
          line={factorOf(unit) > 1 ? `= ${factorOf(unit)} ${plural(base.name).toLowerCase()} each` : 'smallest unit'}
          onText={(text) => setCounts({ ...counts, [unit.id]: text })}
        />
      ))}
      <b className="note">
        = {stockTotal.toLocaleString()} {plural(base.name)} in total
      </b>
      <Primary onPress={says('Saved. Product created')}>Save and finish</Primary>
      <Button onPress={says('Skipped — add stock later')}>Skip — add stock later</Button>
    </>
  );
}
