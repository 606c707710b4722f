/*
 * Shows two tables over the sample products: one with groups, ticks and totals, and one with cells
 * to type prices into. Both derive what they show from rows fixed at load, and keep just the
 * ticked keys or the typed drafts in state.
 */
import { useState } from 'react';
import { formatAmount } from '#lib/money.ts';
import { sumBy } from '#lib/values.ts';
import {
  type Column,
  DataTable,
  type GridColumn,
  type Groups,
  Money,
  Page,
  SpreadsheetGrid,
  Text,
} from '../../index.ts';
import { Frame, PRODUCTS, type Product, productRow } from '../samples.tsx';
import { Specimen } from '../specimen.tsx';

const BY_KIND: Groups<Product> = {
  // Cuts a space and the digits after it off the end, so "Soap 12" and "Soap 7" both fall under
  // "Soap". "Cola 350 ml" stays whole, as it does not end in digits.
  keyOf: ({ name }) => name.replace(/ \d+$/, ''),
  collapsible: true,
  header: (rows, kind) => (
    <>
      {kind} <Text tone="muted">{rows.length}</Text>
    </>
  ),
};

/**
 * Takes pairs out of the first 14 products: indexes 0, 1, 6, 7, 12 and 13.
 */
const COUNTED = PRODUCTS.filter((_, index) => index < 14 && index % 6 < 2);
const worth = ({ stock, price }: Product) => stock * price;

/**
 * The totals are summed once, over `COUNTED`, so they fit only a table that is given those same
 * rows.
 */
const STOCK_COLUMNS: Column<Product>[] = [
  { key: 'name', label: 'Product', flex: 2, sortable: true },
  { key: 'stock', label: 'Stock', align: 'right', sortable: true, total: sumBy(COUNTED, ({ stock }) => stock) },
  {
    key: 'worth',
    label: 'Worth',
    align: 'right',
    render: (row) => <Money cents={worth(row)} currency="GHS" />,
    total: <Money cents={sumBy(COUNTED, worth)} currency="GHS" weight="bold" />,
  },
];

function StockValue() {
  const [keys, setKeys] = useState(new Set(['NP-7']));
  return (
    <DataTable
      label="Stock value"
      columns={STOCK_COLUMNS}
      rows={COUNTED}
      groups={BY_KIND}
      selection={{ keys, onChange: setKeys, nameOf: ({ name }) => name }}
      renderCard={productRow}
    />
  );
}

const PRICED = PRODUCTS.slice(0, 500);

function Prices() {
  const [drafts, setDrafts] = useState<Record<string, string>>({ 'NP-1 Sell': '5.00', 'NP-2 Cost': 'abc' });
  const typed = (label: string, share: number): GridColumn<Product> => ({
    key: label,
    label,
    width: 112,
    align: 'right',
    cell({ id, name, price }) {
      const draft = drafts[`${id} ${label}`] ?? '';
      // "5.00" gives 5 and is a change; "abc" gives NaN, which fails the comparison, and so is
      // invalid like "-1". An empty draft would count as 0, so `state` looks at the draft itself
      // first.
      const typedState = Number(draft) >= 0 ? 'changed' : 'invalid';
      return {
        label: `${name} ${label}`,
        placeholder: formatAmount(price * share),
        value: draft,
        state: draft ? typedState : 'unchanged',
        reading: draft && typedState === 'invalid' ? 'Not a price' : undefined,
        onChange: (text) => setDrafts({ ...drafts, [`${id} ${label}`]: text }),
      };
    },
  });
  // Made anew on each render, since the cells read the drafts of the render they were made in.
  const columns = [{ key: 'name', label: 'Product' }, typed('Cost', 0.8), typed('Sell', 1)];
  return <SpreadsheetGrid label="Prices" columns={columns} rows={PRICED} />;
}

export default function Tables() {
  return (
    <Specimen title="Tables" about="Ticks, groups and totals; cells to type into, with the arrow keys between them.">
      <StockValue />
      <Frame label="Type into a table" height={400}>
        <Page title="Update prices">
          <Prices />
        </Page>
      </Frame>
    </Specimen>
  );
}
