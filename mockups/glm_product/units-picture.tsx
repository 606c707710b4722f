// A fixed picture of the units view: only its "More options" open.
import { Button, Chip, Group, Input, Lines, Primary } from '../shared/controls.tsx';
import { Footer } from '../shared/frame.tsx';
import { newTier } from '../shared/tiers.ts';
import { type CardRules, UnitCard } from '../shared/unit-card.tsx';
import { catalogHint, UnitChain, UnitMenu } from '../shared/unit-pieces.tsx';
import { catalogOf, makeBase, makeUnit } from '../shared/units.ts';

/**
 * The pack below holds two of these, and its price and cost are exactly double: 400.00 and 360.00.
 */
const base = makeBase('Box', '200.00', '180.00');
const packs = [
  makeUnit('Pack', { qty: '2', sell: '400.00', cost: '360.00', vol: true, tiers: [newTier(5, 380), newTier(20, 360)] }),
];

/**
 * Stands in for the editing handlers the cards require, so an edit reported to them changes
 * nothing and the figures stay as drawn.
 */
const nothing = () => {};

/**
 * Fixed answers for the questions a card asks. The volume note is plain text and is not worked out
 * from the tiers, so it has to be changed by hand along with them.
 */
const rules: CardRules = {
  takes: 'onLeave',
  edit: nothing,
  setPrice: nothing,
  setQty: nothing,
  addTier: nothing,
  setTierMin: nothing,
  setTierPrice: nothing,
  removePack: nothing,
  maximum: () => null,
  volumeNote: () => 'Tiers begin above the min order of 1. The next tier must be a higher quantity.',
  // The percentage is not rounded. The sample prices divide evenly: against a list price of 400,
  // 380 gives Save 5% and 360 gives Save 10%.
  saving: (list, price) => ({ text: `Save ${((list - price) * 100) / list}%`, tone: 'good' }),
};

/**
 * Pack cards get a copy of the base with a plural name, which leaves the shared base as Box for
 * the chain and its own card. Cancel and Save units both call onLeave, since there are no changes
 * to keep or drop.
 */
export const UnitsPicture = ({ onLeave }: { onLeave(): void }) => (
  <>
    <p className="note">Each unit shows price, channels, MOQ and tiers in one card.</p>
    <UnitChain base={base} packs={packs} nameOf={({ name, qty }) => `${name} (${qty}×)`} />
    <Group label="Base unit" hint={catalogHint(12)} links={<span className="badge">Box</span>}>
      <Input aria-label="Base unit" placeholder="Box" />
    </Group>
    <UnitCard unit={base} rules={rules} base={base} packs={packs} />
    {packs.map((unit) => (
      <UnitCard key={unit.id} unit={unit} rules={rules} packs={packs} base={{ ...base, name: 'Boxes' }} />
    ))}
    <Lines title="Add larger unit" line="Quick picks, or search the full Overdeck catalog" />
    <div className="row">
      <Chip>+ Crate</Chip>
      <Chip>+ Carton</Chip>
      <Chip>+ Dozen</Chip>
    </div>
    <Input aria-label="Add another unit" placeholder="Add another unit" />
    <UnitMenu units={catalogOf('Crate crt, Carton ctn, Dozen dz, Bag bg')} />
    <Footer title="All changes saved" line="Save when you're ready.">
      <Button onPress={onLeave}>Cancel</Button>
      <Primary onPress={onLeave}>Save units</Primary>
    </Footer>
  </>
);
