/*
 * Shows the three zones of a pivot layout with their fields as chips, and below them a searchable
 * catalog of fields to add. Pressing, dropping and removing all end in one function, which either
 * passes the changed lists to the parent or shows why the change was refused. The layout itself
 * belongs to the parent; the pane keeps only the search, the chosen axis, the refusal and the
 * state of a drag.
 */
import { type ReactNode, useRef, useState } from 'react';
import { useSeesCost } from '#features/auth/use-permission.ts';
import { holdsSearch } from '#lib/search.ts';
import { tellsCost } from '#lib/trade/money/costs.ts';
import { toggled } from '#lib/values.ts';
import {
  assignPivotDim,
  dropPivotField,
  PIVOT_DIMENSIONS,
  PIVOT_MEASURES,
  type PivotAxis,
  type PivotDragPayload,
  type PivotDrop,
  type PivotDropResult,
  type PivotLayout,
  type PivotZone,
  pivotDimLabel,
  pivotLayoutKey,
  pivotMeasureLabel,
} from '#services/reports/library/pivot-layout.ts';
import { cx, Icon, IconButton, MetaTitle, Pressable, SearchField, Text } from '#ui/index.ts';
import styles from './pivot.module.css';
import { PivotDragSurface } from './pivot-drag-surface.tsx';

/**
 * Ties each zone to the layout list that it shows and changes.
 */
const ZONES = [
  { zone: 'row', title: 'Rows', list: 'rowDims' },
  { zone: 'col', title: 'Columns', list: 'colDims' },
  { zone: 'values', title: 'Values', list: 'measures' },
] as const;

const FIELDS = [
  { title: 'Dimensions', kind: 'dim', ids: Object.keys(PIVOT_DIMENSIONS) },
  { title: 'Measures', kind: 'measure', ids: Object.keys(PIVOT_MEASURES) },
] as const;

const labelOf = ({ kind, id }: Pick<PivotDragPayload, 'kind' | 'id'>) =>
  (kind === 'dim' ? pivotDimLabel : pivotMeasureLabel)(id);

interface PaneProps {
  layout: PivotLayout;
  /**
   * Gets only the lists that changed, or all of them after a drop or an assignment that returns
   * them.
   */
  onLayout(layout: Partial<PivotLayout>): void;
  filters: ReactNode;
}

/** A field is dragged to its zone, or pressed: then it goes to the axis that was chosen last. */
export function PivotFieldPane({ layout, onLayout, filters }: PaneProps) {
  // Without this permission, fields that tell a cost are left out of the catalog.
  const seesCost = useSeesCost();
  const pane = useRef<HTMLElement>(null);
  const [search, setSearch] = useState('');
  // Pressed dimensions go to Rows until another axis is pressed or dragged over.
  const [axis, setAxis] = useState<PivotAxis>('row');
  const layoutKey = pivotLayoutKey(layout);
  const [rejected, setRejected] = useState({ text: '', of: layoutKey });
  // It goes with the layout that it was about, whoever changes that, and does not come back with it.
  if (rejected.of !== layoutKey) setRejected({ text: '', of: layoutKey });
  // Source and id together, because the same field can stand both in the catalog and in a zone:
  // "catalogcashier" and "rowcashier" fade separately.
  const [dragged, setDragged] = useState<string>();
  // The zone under the drag, with the index of a chip when it is over one.
  const [over, setOver] = useState<{ zone: PivotZone; index?: number } | null>(null);

  // Each change ends here. A refusal leaves the layout alone and shows its text; an accepted
  // change clears the last refusal and sends on what remains of the result, which is the new
  // lists.
  function settle({ ok, rejected: text = '', ...next }: Partial<PivotDropResult>) {
    setRejected({ text, of: layoutKey });
    if (ok) onLayout(next);
  }

  // A dimension goes to the chosen axis, which may be refused. A measure is simply switched, so a
  // second press takes it out again.
  function press({ kind, id }: PivotDragPayload) {
    const { measures } = layout;
    if (kind === 'dim') settle(assignPivotDim({ ...layout, axis, id }));
    else
      settle({
        ok: true,
        measures: toggled(measures, id),
      });
  }

  /** The focus would go with the chip, and the keyboard start again at the top of the page. */
  function remove(list: keyof PivotLayout, index: number) {
    // The section has tabIndex -1, so that it can take the focus from here without being a stop
    // for Tab.
    pane.current?.focus({ preventScroll: true });
    // toSpliced copies the list, so the parent's layout is not changed in place.
    settle({ ok: true, [list]: layout[list].toSpliced(index, 1) });
  }

  function endDrag() {
    setDragged(undefined);
    setOver(null);
  }

  const asSource = (payload: PivotDragPayload) => ({
    payload,
    dragging: dragged === payload.from + payload.id,
    onDragStart: () => setDragged(payload.from + payload.id),
    onDragEnd: endDrag,
  });

  const asTarget = (zone: PivotZone, index?: number) => ({
    dropZone: zone,
    dropIndex: index,
    onDropField(drop: PivotDrop) {
      // A chip that moves to another zone is gone before it hears that its drag has ended.
      endDrag();
      settle(dropPivotField({ ...layout, ...drop }));
    },
    onHover(isOver: boolean) {
      // Dragging over Rows or Columns also chooses that axis for later presses. Values is not an
      // axis and leaves the choice as it was.
      if (isOver && zone !== 'values') setAxis(zone);
      // The browser repeats the drag-over event while the pointer rests, so the state is set only
      // when the zone or the index differs; a new object each time would redraw the pane without
      // end.
      if (!isOver) setOver(null);
      else if (over?.zone !== zone || over.index !== index) setOver({ zone, index });
    },
  });

  // The catalog ticks a field that is used in any zone.
  const used = [...layout.rowDims, ...layout.colDims, ...layout.measures];
  return (
    <section ref={pane} tabIndex={-1} aria-label="Pivot fields" className={styles.pane}>
      {ZONES.map(({ zone, title, list }) => (
        <PivotDragSurface
          key={zone}
          {...asTarget(zone)}
          className={cx(styles.zone, over?.zone === zone && styles.highlighted)}
        >
          {zone === 'values' ? (
            <p className={styles.zoneHead}>
              <b>{title}</b>
              <small>Measures</small>
            </p>
          ) : (
            <Pressable
              className={styles.zoneHead}
              aria-label={`Add fields to ${title}`}
              aria-pressed={axis === zone}
              onPress={() => setAxis(zone)}
            >
              <b>{title}</b>
              <small>{axis === zone ? 'Pressed fields go here' : 'Press to add here'}</small>
            </Pressable>
          )}
          <div className={styles.chips}>
            {layout[list].map((id, index) => {
              // The source zone goes along, so that a drop can tell a chip that moves from a field
              // that is new from the catalog.
              const payload: PivotDragPayload =
                zone === 'values' ? { kind: 'measure', id, from: zone } : { kind: 'dim', id, from: zone };
              // Marks the chip in whose place the dragged field would land. Over the free part of
              // a zone the index is undefined and no chip is marked.
              const isBefore = over?.zone === zone && over.index === index;
              // A chip is source and target at once: it can be dragged away, and another field can
              // be dropped at its index.
              return (
                <PivotDragSurface
                  key={id}
                  {...asSource(payload)}
                  {...asTarget(zone, index)}
                  className={cx(styles.chip, isBefore && styles.insertBefore)}
                >
                  <Text lines={1} variant="sm" weight="semiBold" aria-description="Drag to move">
                    {labelOf(payload)}
                  </Text>
                  <IconButton
                    icon="close"
                    iconSize={16}
                    label={`Remove ${labelOf(payload)}`}
                    onPress={() => remove(list, index)}
                  />
                </PivotDragSurface>
              );
            })}
          </div>
        </PivotDragSurface>
      ))}
      {rejected.text && (
        <Text as="p" role="alert" variant="sm" weight="bold" tone="danger">
          {rejected.text}
        </Text>
      )}
      <SearchField washed value={search} onChange={setSearch} placeholder="Search fields" />
      {FIELDS.map(({ title, kind, ids }) => (
        <div key={kind}>
          <MetaTitle>{title}</MetaTitle>
          <div className={styles.fields}>
            {ids
              .map((id): PivotDragPayload => ({ kind, id, from: 'catalog' }))
              .filter((field) => (seesCost || !tellsCost(field.id)) && holdsSearch(search, labelOf(field)))
              .map((field) => (
                <PivotDragSurface key={field.id} {...asSource(field)}>
                  <Pressable
                    className={styles.field}
                    aria-pressed={used.includes(field.id)}
                    onPress={() => press(field)}
                  >
                    <Icon name={used.includes(field.id) ? 'checkmark' : 'add'} size={16} />
                    {labelOf(field)}
                  </Pressable>
                </PivotDragSurface>
              ))}
          </div>
        </div>
      ))}
      <MetaTitle>Filters</MetaTitle>
      {filters}
    </section>
  );
}
