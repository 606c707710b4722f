// Pieces of the pages' units views.
import { type DragEvent, Fragment, type ReactNode, useEffect, useRef, useState } from 'react';
import { Button, Chip, chevron, classes, Input, Lines } from './controls.tsx';
import { amount, computeMargin, roundCedis, signedPercent } from './numbers.ts';
import { redraw } from './page.tsx';
import { type DiscountMode, floorOf, type Tier } from './tiers.ts';
import { type CatalogUnit, hasName, isBase, presetsOf, remove, type Unit } from './units.ts';

/**
 * Parses the prices as typed, commas included: "1,200" and "900" give a profit of 300, or 25% of
 * the selling price. The result is null unless both prices are above zero.
 */
export const marginOf = ({ sell, cost }: Pick<Unit, 'sell' | 'cost'>) => computeMargin(amount(sell), amount(cost));

export function MarginBadge({ of, suffix = '' }: { of: Pick<Unit, 'sell' | 'cost'>; suffix?: string }) {
  const percent = marginOf(of)?.percent;
  // Compared with undefined because a margin of 0 is a real result and gets a badge, "▲ +0.00%".
  // Selling at 10 with a cost of 12 gives "▼ -20.00%".
  if (percent === undefined) return <span className="badge">—</span>;
  return (
    <span className={classes('badge', percent < 0 ? 'bad' : 'good')}>
      {`${percent < 0 ? '▼' : '▲'} ${signedPercent(percent)}${suffix}`}
    </span>
  );
}

type Pair = [id: string, title: string, line: string];

/**
 * The arrow goes before each node except the first, so a single node has none. Node ids and figure
 * labels serve as React keys and must be unique within their lists.
 */
export function Chain(props: { nodes: Pair[]; figures: [string, string][]; arrow?: string }) {
  const { nodes, figures, arrow = '→' } = props;
  return (
    <section className="chain" aria-label="Unit relationship">
      {nodes.map(([id, title, line], index) => (
        <Fragment key={id}>
          {index > 0 && <span aria-hidden="true">{arrow}</span>}
          <Lines title={title} line={line} />
        </Fragment>
      ))}
      <span className="figures">
        {figures.map(([label, figure]) => (
          <Lines key={label} title={figure} line={label} />
        ))}
      </span>
    </section>
  );
}

/**
 * Both figures describe the base unit alone. An empty or zero cost shows `missing`, and so does
 * the margin when either price is absent.
 */
export function UnitChain(props: { base: Unit; packs: Unit[]; nameOf(pack: Unit): string; missing?: string }) {
  const { base, packs, nameOf, missing = '—' } = props;
  const margin = marginOf(base);
  return (
    <Chain
      nodes={[[base.id, base.name, 'Base unit'], ...packs.map((pack): Pair => [pack.id, nameOf(pack), 'Bundled'])]}
      figures={[
        ['Cost', amount(base.cost) > 0 ? roundCedis(amount(base.cost)) : missing],
        ['Margin', margin ? signedPercent(margin.percent) : missing],
      ]}
    />
  );
}

interface SearchProps {
  catalog: CatalogUnit[];
  /** Their names are not offered. */
  without?: Unit[];
  label: string;
  placeholder?: string;
  /** The unit that is chosen now. Without one, a chevron opens the menu. */
  current?: string;
  takesFocus?: boolean;
  /** Returns false to refuse the name, which leaves field and menu as they are. */
  onPick(name: string): unknown;
  /** The name that Enter picks. */
  entered?(text: string, firstMatch: string | undefined): string;
  /**
   * Called for each click outside the search box, whether or not the menu is open.
   */
  onOutside?(target: Element): void;
}

export function UnitSearch(props: SearchProps) {
  const { catalog, without = [], label, placeholder = label, current, takesFocus, entered, onOutside } = props;
  const [text, setText] = useState('');
  const [isOpen, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  // With nothing or only spaces typed, the menu lists the whole catalog apart from the names in
  // `without`.
  const query = text.trim().toLowerCase();
  const matches = catalog.filter(
    ({ name, abbr }) => !hasName(without, name) && [name, abbr].some((word) => word.toLowerCase().includes(query)),
  );

  // The effect depends on `onOutside`, so a parent that passes a new function at each draw has the
  // listener replaced each time, and the latest callback is the one called.
  useEffect(() => {
    function close(event: MouseEvent) {
      if (!box.current || event.composedPath().includes(box.current)) return;
      setOpen(false);
      onOutside?.(event.target as Element);
    }
    // On the way down: the click that brought this field up is still bubbling, and would close its menu at once.
    document.addEventListener('click', close, true);
    // The capture flag has to match the one above, or the listener would stay on the document.
    return () => document.removeEventListener('click', close, true);
  }, [onOutside]);

  function pick(name: string) {
    // Only an exact false refuses. A handler that returns nothing counts as having accepted the
    // name.
    if (props.onPick(name) !== false) {
      setText('');
      setOpen(false);
    }
    // `onPick` may have changed the page's plain state, which React does not watch. Redrawing
    // after a refusal too lets a message set by the handler appear.
    redraw();
  }

  return (
    <div className="search" ref={box}>
      <div className="row nowrap">
        <input
          type="search"
          aria-label={label}
          placeholder={placeholder}
          value={text}
          ref={takesFocus ? focus : undefined}
          onFocus={() => setOpen(true)}
          onClick={() => setOpen(true)}
          onChange={({ target }) => {
            setText(target.value);
            // Typing reopens a menu that was closed by a pick while the field kept its focus.
            setOpen(true);
          }}
          onKeyDown={({ key }) => key === 'Enter' && entered && pick(entered(text.trim(), matches[0]?.name))}
        />
        {current === undefined ? (
          <Button aria-label="Open unit catalog" aria-expanded={isOpen} onPress={() => setOpen(!isOpen)}>
            {chevron(isOpen)}
          </Button>
        ) : (
          <span className="badge">{current}</span>
        )}
      </div>
      {isOpen && <UnitMenu units={matches} onPick={pick} />}
    </div>
  );
}

/**
 * Defined once outside the component so that React sees the same ref at each draw and calls it
 * when the input appears. An inline function would be called again on every draw and pull the
 * focus back.
 */
const focus = (input: HTMLInputElement | null) => input?.focus();

/**
 * Names are the keys here, so a catalog must not repeat one. Without `onPick` the rows are shown
 * but pressing them does nothing.
 */
export const UnitMenu = ({ units, onPick }: { units: CatalogUnit[]; onPick?(name: string): void }) => (
  <div className="menu">
    {units.map(({ name, abbr }) => (
      <Button key={name} className="menu-row" onPress={() => onPick?.(name)}>
        {name} <small>{abbr.toUpperCase()}</small>
      </Button>
    ))}
    {units.length === 0 && <p className="menu-row muted">No matching units</p>}
  </div>
);

export const catalogHint = (count: number): string => `${count} units from Overdeck catalog`;

/**
 * Compares the parsed MOQ, so an empty field lights the chip for 1. The pick is handed over as
 * text because units keep their numbers as typed.
 */
export const Presets = ({ unit, onPick }: { unit: Unit; onPick(moq: string): void }) =>
  presetsOf(unit).map((preset) => (
    <Chip key={preset} on={floorOf(unit.moq) === preset} onPress={() => onPick(String(preset))}>
      {preset}
    </Chip>
  ));

export const DiscountModes = ({ mode, onPick }: { mode: DiscountMode; onPick(mode: DiscountMode): void }) => (
  <span className="row nowrap">
    <Chip on={mode === 'percent'} onPress={() => onPick('percent')}>
      Percentage
    </Chip>
    <Chip on={mode === 'fixed'} onPress={() => onPick('fixed')}>
      Fixed amount
    </Chip>
  </span>
);

/**
 * Widths follow the position, not the minimum: three tiers share the spare room 1 : 2 : 3.
 */
export const TierMap = ({ tiers }: { tiers: Tier[] }) => (
  <div className="tier-map">
    {tiers.map(({ id, min }, index) => (
      <span key={id} style={{ flexGrow: index + 1 }}>
        {min}+
      </span>
    ))}
  </div>
);

export const CountRow = (props: { title: string; line?: ReactNode; name?: string; onText?(text: string): void }) => (
  <div className="card row between nowrap">
    <Lines title={props.title} line={props.line} />
    <Input
      className="narrow"
      inputMode="numeric"
      aria-label={props.name ?? props.title}
      placeholder="0"
      defaultValue={props.onText ? '0' : ''}
      onText={props.onText}
    />
  </div>
);

/**
 * Shared by the handlers of all packs, since a drag starts on one and ends on another. Both are
 * null when nothing is being dragged.
 */
let dragged: Unit | null = null;
let under: Unit | null = null;

/** The props that let a pack be dragged to another's place: when it is dropped there, or `atOnce` as it passes. */
export function reorder(list: Unit[], unit: Unit, onMoved?: () => void, { atOnce = false } = {}) {
  // Without handlers the base unit can neither be dragged nor take a drop.
  if (isBase(unit)) return {};
  function mark(nowDragged: Unit | null, nowUnder: Unit | null) {
    [dragged, under] = [nowDragged, nowUnder];
    redraw();
  }
  function move() {
    if (!dragged || dragged === unit) return;
    // Read before the removal, so the pack takes the index its target had. In A, B, C, dropping A
    // on C gives B, C, A, and dropping C on A gives C, A, B.
    const place = list.indexOf(unit);
    remove(list, dragged);
    list.splice(place, 0, dragged);
    onMoved?.();
  }
  return {
    draggable: true,
    'data-drag': dragged === unit ? 'dragged' : under === unit && !atOnce && 'under',
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = 'move';
      dataTransfer.setData('text/plain', unit.name);
      mark(unit, null);
    },
    onDragOver(event: DragEvent) {
      // Without this the browser refuses the drop and `onDrop` never runs.
      event.preventDefault();
      // This event keeps firing while the pointer rests on a pack, so the move is made only on
      // entering it. It must come before `mark`, which makes `under` equal to `unit`.
      if (atOnce && under !== unit) move();
      mark(dragged, unit);
    },
    onDragLeave: () => mark(dragged, null),
    onDrop(event: DragEvent) {
      event.preventDefault();
      if (!atOnce) move();
      mark(null, null);
    },
    // Also clears the marks when a drag is cancelled or released where no pack takes it.
    onDragEnd: () => mark(null, null),
  };
}
