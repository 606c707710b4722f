import { newSyncUuid } from '#lib/ids.ts';
import { type BayloftPlace, type BayloftProduct, productUoms, qtyAt } from '#services/bayloft/model.ts';
import {
  emptyOpeningLine,
  type OpeningLine,
  openedOpeningPlaces,
  openingLineBaseQty,
  unusedOpeningPlaces,
} from '#services/bayloft/opening-rules.ts';
import { MAX_PACK_COUNT, PACK_COUNT_TOO_LARGE } from '#services/bayloft/pack-quantities.ts';
import { unitsWord } from '#services/bayloft/unit-words.ts';
import { AnimatedInfield, Button, Card, IconButton, Row, SearchableSelect, Stack, Text } from '#ui/index.ts';
import { useBayloft } from '../bayloft-provider.tsx';
import { placeOptions } from '../kit/options.ts';
import { ProductThumb } from '../kit/product-thumb.tsx';
import styles from './opening-product.module.css';

const ALL_OPENED =
  'This product already has stock or a stock record on every Floor and warehouse. Use Physical Count to correct qty.';

const openingUnitsBadge = (product: BayloftProduct, qty: number) => `${qty} ${unitsWord(product)}`;

const openingRemainingLabel = (places: readonly BayloftPlace[]) =>
  places.map(({ name }) => name).join(' · ') || 'Opened · use Physical Count';

const openingAlreadyOnHandLabel = (parts: readonly string[]) =>
  parts.length > 0 ? `${parts.join(' · ')} already on hand · Physical Count to correct` : '';

interface LineProps {
  product: BayloftProduct;
  line: OpeningLine;
  choices: readonly BayloftPlace[];
  onChange(line: OpeningLine): void;
  onRemove?(): void;
}

function OpeningLineRow({ product, line, choices, onChange, onRemove }: LineProps) {
  const total = openingLineBaseQty(product, line);
  function type(uomId: string, text: string): void {
    onChange({ ...line, qtyByUom: { ...line.qtyByUom, [uomId]: Number(text.replace(/\D/g, '').slice(0, 15)) } });
  }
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
      {productUoms(product).map(({ id, label }) => (
        <AnimatedInfield
          key={id}
          label={label}
          aria-label={`Opening ${product.name} ${label}`}
          className={styles.unit}
          inputMode="numeric"
          value={String(line.qtyByUom[id] || '')}
          error={(line.qtyByUom[id] ?? 0) > MAX_PACK_COUNT ? PACK_COUNT_TOO_LARGE : undefined}
          onChange={(text) => type(id, text)}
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
  lines: readonly OpeningLine[];
  onChange(lines: readonly OpeningLine[]): void;
}

export function OpeningProduct({ product, places, lines, onChange }: OpeningProductProps) {
  const { balances, stockRecords } = useBayloft();
  const opened = openedOpeningPlaces(product.id, places, balances, stockRecords);
  const eligible = places.filter((place) => !opened.includes(place));
  const onHand = opened.map(({ id, name }) => `${name} ${openingUnitsBadge(product, qtyAt(balances, product.id, id))}`);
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
              {[product.sku, openingRemainingLabel(eligible)].filter(Boolean).join(' · ')}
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
            {...{ product, line }}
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
