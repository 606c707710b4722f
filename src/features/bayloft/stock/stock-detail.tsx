/*
 * Shows one product's stock in depth: headline figures, a breakdown by pack and place, and buttons
 * to related screens. The quantities come from the row the caller has already built, so nothing is
 * looked up in the balances again. The same row goes on to the breakdown, which draws it as a
 * table or, where space is short, as stacked lines.
 */
import { useSeesCost } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { FLOOR_ID, ghsMajorToCents, stockStatusBadgeTone } from '#services/bayloft/model.ts';
import {
  formatStockPlaceQtyLine,
  packBreakdown,
  type StockListRow,
  stockAlertLabel,
} from '#services/bayloft/stock-list.ts';
import { asUnitsHeader, stockHeadline, timesUnitsHint } from '#services/bayloft/unit-words.ts';
import { Button, Grid, LinkButton, moneyFigure, PageStats, Row, Stack, StatusBadge, Text } from '#ui/index.ts';
import { DetailTitle } from '../kit/list-and-detail.tsx';
import styles from './stock-detail.module.css';

const STOCK_HELP = 'Largest pack first. + means leftover in a smaller pack. Stored as units.';

interface StockDetailProps {
  row: StockListRow;
  /** One line a place, where a table would not fit. */
  stacked: boolean;
}

function PackBreakdown({ row, stacked }: StockDetailProps) {
  const { product } = row;
  const { units, lines, total } = packBreakdown(row);
  // The total is treated as one more line at the end, so both layouts draw it with the same code.
  // When the breakdown has no total, only the places are shown.
  const shown = total ? [...lines, total] : lines;
  // `counts` runs parallel to `units`, so the index joins a count to its label, and a gap reads as
  // 0. The quantity in units is added last. With a carton of 12 and a piece, counts [2, 3] and a
  // quantity of 27, the line gets 2 cartons, 3 pieces, then 27 units.
  if (stacked) {
    return shown.map(({ id, name, qty, counts }) => (
      <Stack key={id} gap={0}>
        <b>{name}</b>
        <Text numeric>
          {formatStockPlaceQtyLine([
            ...units.map(({ label }, index) => ({ label, count: counts[index] ?? 0 })),
            { label: asUnitsHeader(product), count: qty },
          ])}
        </Text>
      </Stack>
    ));
  }
  // The total row is recognised by object identity, which works because the very same object was
  // appended above. Copying the lines before this point would lose its styling.
  return (
    <div className={styles.packs}>
      <table aria-label="Pack breakdown">
        <thead>
          <tr>
            <th scope="col">Warehouse</th>
            {units.map(({ uomId, label, factor }) => (
              <th key={uomId} scope="col">
                {label} <small>{timesUnitsHint(product, factor)}</small>
              </th>
            ))}
            <th scope="col">{asUnitsHeader(product)}</th>
          </tr>
        </thead>
        <tbody>
          {shown.map((line) => (
            <tr key={line.id} className={line === total ? styles.total : undefined}>
              <th scope="row">{line.name}</th>
              {units.map(({ uomId }, index) => (
                <td key={uomId}>{line.counts[index]}</td>
              ))}
              <td>{line.qty}</td>
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

export function StockDetail({ row, stacked }: StockDetailProps) {
  const currency = useTillCurrency();
  const { product, byPlace, status } = row;
  // Undefined when the row has no places. It names the place for the link, which appears only if
  // there is exactly one, and is the default place for Count.
  const place = byPlace[0]?.place;
  const alert = stockAlertLabel(status);
  const seesCost = useSeesCost();
  // The row holds major units while the money formatter is given cents, hence the conversion. The
  // figure is computed for everyone but reaches the page only for users who may see costs.
  const worth = moneyFigure(ghsMajorToCents(row.valueGhs), currency);
  // Returns a press handler instead of navigating at once. Calling it while rendering is therefore
  // harmless; the push happens on the press.
  const open = (screen: 'count' | 'transfer' | 'movements', params: Record<string, string>) => () =>
    router.push({ pathname: `/bayloft/${screen}`, params });
  // Count needs a place to open on, so with several places it gets the first, and with none it
  // falls back to the Floor id. Transfer and Movements get only the product.
  return (
    <>
      <DetailTitle title={product.name} line={product.sku}>
        {alert && <StatusBadge label={alert} tone={stockStatusBadgeTone(status)} />}
      </DetailTitle>
      <PageStats
        even
        items={[
          { label: 'SKU', value: product.sku || '—' },
          { label: 'On hand', value: stockHeadline(product, row.total) },
          ...(seesCost ? [{ label: 'Value', ...worth }] : []),
        ]}
      />
      {place && byPlace.length === 1 && (
        <Row>
          <LinkButton onPress={() => router.push({ pathname: '/bayloft/places/[id]', params: { id: place.id } })}>
            Open {place.name}
          </LinkButton>
        </Row>
      )}
      <Stack>
        <Text as="p" variant="sm" tone="muted">
          {STOCK_HELP}
        </Text>
        <PackBreakdown row={row} stacked={stacked} />
      </Stack>
      <Grid min={stacked ? 400 : 130} gap="sm">
        <Button
          variant="secondary"
          title="Count"
          onPress={open('count', { placeId: place?.id ?? FLOOR_ID, productId: product.id })}
        />
        <Button title="Transfer" onPress={open('transfer', { productId: product.id })} />
        <Button variant="outline" title="Movements" onPress={open('movements', { productId: product.id })} />
      </Grid>
    </>
  );
}
