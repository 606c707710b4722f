/*
 * Draws the card on which a product's opening stock is entered, with one line for each place and
 * one count for each pack. The lines belong to the caller: an edit, an added line or a removed one
 * hands up a new array and leaves the old one untouched. Places that are already opened are not
 * offered for entry; they are named with what they hold. Each line shows its counts added up in
 * base units.
 */
import { ProductThumb } from '#features/shared/product-cells.tsx';
import { newSyncUuid } from '#lib/ids.ts';
import { typingOf } from '#lib/typed-number.ts';
import { dotted } from '#lib/values.ts';
import { countQtyError } from '#services/bayloft/count-lines.ts';
import {
  type BayloftPlace,
  type BayloftProduct,
  type BayloftUnit,
  productUoms,
  qtyAt,
} from '#services/bayloft/model.ts';
import {
  emptyOpeningLine,
  type OpeningLine,
  openedOpeningPlaces,
  openingLineBaseQty,
  unusedOpeningPlaces,
} from '#services/bayloft/opening-rules.ts';
import { packCount } from '#services/bayloft/pack-quantities.ts';
import { openingUnitsBadge } from '#services/bayloft/unit-words.ts';
import {
  Button,
  Card,
  IconButton,
  NumberField,
  nanWhenRefused,
  Row,
  SearchableSelect,
  Stack,
  Text,
} from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { placeOptions } from '../kit/options.ts';
import styles from './opening-product.module.css';

/**
 * Shown only when at least one place is opened and none is left to enter; while some are left, the
 * quantities on hand are listed in its place.
 */
const ALL_OPENED =
  'This product already has stock or a stock record on every Floor and warehouse. Use Physical Count to correct qty.';

/**
 * Joining no names gives an empty text, which `||` replaces with the notice.
 */
const openingRemainingLabel = (places: readonly BayloftPlace[]) =>
  places.map(({ name }) => name).join(' · ') || 'Opened · use Physical Count';

const openingAlreadyOnHandLabel = (parts: readonly string[]) =>
  parts.length > 0 ? `${parts.join(' · ')} already on hand · Physical Count to correct` : '';

interface QtyProps {
  product: BayloftProduct;
  unit: BayloftUnit;
  /**
   * NaN while the field holds a text that is no number.
   */
  value: number;
  onChange(count: number): void;
}

/**
 * A count of 0 goes to the field as null, so an untouched pack is blank and not "0", and a cleared
 * field comes back as 0. The check gets this pack's count alone, so a refused count in one pack
 * does not mark the others.
 */
const OpeningQty = ({ product, unit, value, onChange }: QtyProps) => (
  <NumberField
    label={unit.label}
    labelAt="inside"
    aria-label={`Opening ${product.name} ${unit.label}`}
    className={styles.unit}
    {...typingOf(unit.isFractional === true)}
    inputMode={unit.isFractional ? 'decimal' : 'numeric'}
    error={countQtyError(product, { [unit.id]: value }) ?? undefined}
    {...nanWhenRefused(value === 0 ? null : value, (count) => onChange(count ?? 0))}
  />
);

interface LineProps {
  product: BayloftProduct;
  line: OpeningLine;
  choices: readonly BayloftPlace[];
  onChange(line: OpeningLine): void;
  /**
   * Left out when the line may not be removed, and then no button is drawn.
   */
  onRemove?(): void;
}

/**
 * Keeps no state of its own. Each edit copies the line and replaces one part, so the line's `key`
 * goes along and React keeps the same row, and with it the focus, while a count is typed.
 */
function OpeningLineRow({ product, line, choices, onChange, onRemove }: LineProps) {
  // With packs of factor 12 and 1, counts of 3 and 4 make 40.
  const total = openingLineBaseQty(product, line);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be a row that wraps
    <div role="group" aria-label={`${product.name} warehouse`} className={styles.line}>
      <SearchableSelect
        label="Location"
        labelAt="inside"
        className={styles.place}
        placeholder="Select location"
        searchPlaceholder="Search warehouse"
        options={placeOptions(choices)}
        value={line.placeId}
        onChange={(placeId) => onChange({ ...line, placeId })}
      />
      {productUoms(product).map((unit) => (
        <OpeningQty
          key={unit.id}
          product={product}
          unit={unit}
          value={packCount(line.qtyByUom, unit.id)}
          onChange={(count) => onChange({ ...line, qtyByUom: { ...line.qtyByUom, [unit.id]: count } })}
        />
      ))}
      <Text as="output" weight="bold" numeric tone={total > 0 ? 'primary' : 'muted'} className={styles.units}>
        {openingUnitsBadge(product, total)}
      </Text>
      {onRemove && <IconButton icon="close" label="Remove warehouse" className={styles.remove} onPress={onRemove} />}
    </div>
  );
}

interface OpeningProductProps {
  product: BayloftProduct;
  /** The floor and the warehouses. */
  places: readonly BayloftPlace[];
  /**
   * Each needs a `key` of its own that stays the same through edits, as the rows are told apart by
   * it.
   */
  lines: readonly OpeningLine[];
  onChange(lines: readonly OpeningLine[]): void;
}

/**
 * The array handed to `onChange` has to come back as `lines`, or the edit is not seen. The line to
 * replace or remove is found by identity and not by place, so two lines with no place chosen yet
 * are not mixed up.
 */
export function OpeningProduct({ product, places, lines, onChange }: OpeningProductProps) {
  const { balances, stockRecords } = useBayloft();
  const opened = openedOpeningPlaces(product.id, places, balances, stockRecords);
  // `includes` compares by identity, so openedOpeningPlaces has to give back the very objects of
  // `places`; with copies, each opened place would be offered for entry again.
  const eligible = places.filter((place) => !opened.includes(place));
  // A place can be opened by a stock record alone, so it may be listed here with nothing on hand.
  const onHand = opened.map(({ id, name }) => `${name} ${openingUnitsBadge(product, qtyAt(balances, product.id, id))}`);
  // The number of lines stays between the first and one for each eligible place: a single line
  // gets no remove button, and with three eligible places the add button is there at two lines and
  // gone at three. A new line gets a fresh id, so it cannot share a key with one that was removed.
  return (
    <Card>
      <Stack>
        <Row gap="md">
          <ProductThumb product={product} />
          <Stack gap={0} grow style={{ minWidth: 0, overflowWrap: 'anywhere' }}>
            <Text as="h3" variant="md" weight="bold">
              {product.name}
            </Text>
            <Text variant="sm" tone="muted">
              {dotted(product.sku, openingRemainingLabel(eligible))}
            </Text>
          </Stack>
        </Row>
        {opened.length > 0 && (
          <Text as="p" variant="sm" tone="muted">
            {eligible.length === 0 ? ALL_OPENED : openingAlreadyOnHandLabel(onHand)}
          </Text>
        )}
        {lines.map((line) => (
          <OpeningLineRow
            key={line.key}
            product={product}
            line={line}
            choices={unusedOpeningPlaces(eligible, lines, line.placeId)}
            onChange={(next) => onChange(lines.map((each) => (each === line ? next : each)))}
            onRemove={lines.length > 1 ? () => onChange(lines.filter((each) => each !== line)) : undefined}
          />
        ))}
        {lines.length < eligible.length && (
          <Row>
            <Button
              size="sm"
              variant="ghost"
              icon="add"
              title="Add location"
              onPress={() => onChange([...lines, emptyOpeningLine(product, eligible, lines, newSyncUuid())])}
            />
          </Row>
        )}
      </Stack>
    </Card>
  );
}
