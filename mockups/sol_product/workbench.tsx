/*
 * Lays out the packing screen: a chain of all units on top, the list of units on the left and the
 * editor for the selected one beside it. List, chain and editor read the same shared objects, so a
 * change made in the editor appears in all of them at the next drawing. The dialog for adding a
 * unit is always part of the tree and opens through `state.isAdding`.
 */
import { mdiLockOutline } from '@mdi/js';
import { Button, bind, Chip, Field, Heading, Icon, Lines, Link } from '../shared/controls.tsx';
import { Modal } from '../shared/modal.tsx';
import { amount, cedis } from '../shared/numbers.ts';
import { Chain, catalogHint, reorder, UnitMenu } from '../shared/unit-pieces.tsx';
import { catalogOf, isBase, type Unit } from '../shared/units.ts';
import { addUnit, base, basePlural, marginText, state, units } from './state.ts';
import { UnitEditor } from './unit-editor.tsx';

const CATALOG = catalogOf('Bag BAG, Bale BL, Box BOX, Bundle BDL, Carton CTN, Case CS, Dozen DZ, Tray TRY');

/**
 * Returns a handler, so calling it while drawing changes nothing until the press or the closing.
 */
const setAdding = (isAdding: boolean) => () => Object.assign(state, { isAdding });

/**
 * The search ignores case and outer spaces: " CA" finds Carton and Case, and a blank search lists
 * the whole catalog. It narrows only the catalog, not the three chips. Picking a name closes the
 * dialog through `addUnit`, which selects a unit of that name if there is one already.
 */
const AddDialog = () => (
  <Modal title="Add a larger unit" isOpen={state.isAdding} onClose={setAdding(false)}>
    <div className="row between">
      <h2>Add a larger unit</h2>
      <Link aria-label="Close" onPress={setAdding(false)}>
        ✕
      </Link>
    </div>
    <Field label="Search unit name" placeholder="e.g., Case or Dozen" {...bind(state, 'search')} />
    <div className="row">
      {['Case', 'Dozen', 'Carton'].map((name) => (
        <Chip key={name} onPress={() => addUnit(name)}>
          + {name}
        </Chip>
      ))}
    </div>
    <span className="label">Unit catalog</span>
    <UnitMenu
      units={CATALOG.filter(({ name }) => name.toLowerCase().includes(state.search.trim().toLowerCase()))}
      onPick={addUnit}
    />
  </Modal>
);

/**
 * Reordering is given the shared array, whose order the chain and the saved summary follow too.
 * The highlighted row is found by object identity.
 */
const RailRow = ({ unit }: { unit: Unit }) => (
  <div {...reorder(units, unit)}>
    <Button className="rail-row" on={state.selected === unit} onPress={() => Object.assign(state, { selected: unit })}>
      {isBase(unit) ? (
        <span title="Base unit is locked">
          <Icon path={mdiLockOutline} />
        </span>
      ) : (
        <span className="grip" title="Drag to reorder">
          ⠿
        </span>
      )}
      <Lines title={unit.name} line={isBase(unit) ? 'Smallest unit · locked' : `${unit.qty} ${basePlural()}`} />
      <b className="push">{cedis(amount(unit.sell))}</b>
    </Button>
  </div>
);

/**
 * The editor is keyed by the unit's id, so choosing another unit mounts a new one, and neither
 * open sections nor half-typed text carry over. The margin in the chain is the base unit's,
 * whichever unit is selected.
 */
export const Workbench = () => (
  <>
    <div className="row between">
      <Heading
        title="How this product is packed"
        line="Choose a unit on the left. Change only the rules that matter."
      />
      <small>{catalogHint(36)}</small>
    </div>
    <Chain
      nodes={units.map(({ id, name, qty }) =>
        id === base.id
          ? [id, name, 'smallest unit']
          : [id, `${name} (${qty}×)`, `${qty} ${basePlural().toLowerCase()} inside`],
      )}
      figures={[
        ['Base cost', cedis(amount(base.cost))],
        ['Margin', marginText(amount(base.sell), amount(base.cost))],
      ]}
    />
    <div className="bench">
      <section className="card stack" aria-label="Product units">
        <div className="row between">
          <b>Product units</b> <span className="badge">{units.length}</span>
        </div>
        <div className="rail">
          {units.map((unit) => (
            <RailRow key={unit.id} unit={unit} />
          ))}
        </div>
        <Button onPress={setAdding(true)}>+ Add a larger unit</Button>
      </section>
      <div aria-live="polite">
        <UnitEditor key={state.selected.id} unit={state.selected} />
      </div>
    </div>
    <AddDialog />
  </>
);
