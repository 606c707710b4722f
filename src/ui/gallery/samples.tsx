/*
 * Supplies sample customers, generated products and the functions that draw them as list rows or
 * table cells, so that several sections show the same data. Amounts are whole cents and are
 * formatted only when a row is drawn. The products are computed by index without randomness, which
 * makes them the same on every load.
 */
import type { ReactNode } from 'react';
import { formatCurrency } from '#lib/money.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { Avatar, type Column, ListRow, moneyFigure, ProductListThumb, Row, StatusBadge, Text } from '../index.ts';
import styles from './gallery.module.css';

export const LONG_NAME = 'Adwoa Konadu Provisions & Cold Store Enterprise';

/**
 * Returns a handler instead of showing the toast at once, so say('Opened') can be written in JSX
 * without firing during render.
 */
export const say = (text: string) => () => showSuccessToast(text);

/**
 * A positive owes is debt, a negative one is credit: -2200 stands for ₵22.00 in the customer's
 * favour. Ids must stay unique, as selection compares them.
 */
export const CUSTOMERS = [
  { id: 'a', name: 'Mama Adwoa Provisions', about: 'Bantama · 14 days', owes: 26000, note: 'Due in 6 days' },
  { id: 'b', name: LONG_NAME, about: 'Asuoyeboah · limit ₵300,000.00', owes: 129192100, note: 'Cheque pending' },
  { id: 'c', name: 'Kofi Asante', about: 'Asafo', owes: -2200, note: 'Store credit' },
  { id: 'd', name: 'Akua Donkor', about: 'No address yet', owes: 0, note: undefined },
];

export type Customer = (typeof CUSTOMERS)[number];

/**
 * The figure loses its sign through Math.abs, so a credit is told apart only by its note and the
 * success tone. The rest props carry selected and onPress, and come last so that they win.
 */
export function CustomerRow({ customer, ...rest }: { customer: Customer; selected?: boolean; onPress?: () => void }) {
  const { name, about, owes, note } = customer;
  return (
    <ListRow
      leading={<Avatar name={name} />}
      title={name}
      subtitle={about}
      {...moneyFigure(Math.abs(owes), 'GHS')}
      note={note}
      noteTone={owes < 0 ? 'success' : 'warning'}
      {...rest}
    />
  );
}

const GOODS = ['Sardines in oil', 'Perfumed rice', 'Curry powder', 'Corned beef', 'Macaroni', 'Bathing soap'];

/**
 * Index 4 gives NP-5, Macaroni 5, with stock (28 + 3) % 31 = 0 and price 50 * (148 + 9) = 7850
 * cents. Stock runs from 0 to 30, and price from 450 to 45400.
 */
export const PRODUCTS = Array.from({ length: 20_000 }, (_, index) => ({
  id: `NP-${index + 1}`,
  name: `${GOODS[index % GOODS.length]} ${index + 1}`,
  stock: (index * 7 + 3) % 31,
  price: 50 * (((index * 37) % 900) + 9),
}));

export type Product = (typeof PRODUCTS)[number];

export const PRODUCT_COLUMNS: Column<Product>[] = [
  {
    key: 'name',
    label: 'Name',
    flex: 2,
    sortable: true,
    render: ({ name }) => (
      <Row gap="md">
        <ProductListThumb />
        <Text weight="semiBold" lines={2}>
          {name}
        </Text>
      </Row>
    ),
  },
  { key: 'id', label: 'SKU', hideBelow: 700 },
  {
    key: 'status',
    label: 'Status',
    width: 140,
    // Zero is the falsy case here, so NP-5 gets the badge and any other count the muted text.
    render: ({ stock }) =>
      stock ? <Text tone="muted">In stock</Text> : <StatusBadge label="Out of stock" tone="danger" />,
  },
  { key: 'stock', label: 'Stock', width: 90, align: 'right', sortable: true },
  {
    key: 'price',
    label: 'Selling price',
    width: 140,
    align: 'right',
    sortable: true,
    render: ({ price }) => <b>{formatCurrency(price, 'GHS')}</b>,
  },
];

export const productRow = ({ id, name, price }: Product) => (
  <ListRow
    leading={<ProductListThumb />}
    title={name}
    subtitle={id}
    value={formatCurrency(price, 'GHS')}
    onPress={say(name)}
  />
);

/** Stands for the window that a page fills. */
export function Frame({ label, height = 560, children }: { label: string; height?: number; children: ReactNode }) {
  // Height grows with the text scale: 480 at a scale of 1.25 becomes 600px, so larger text doesn't
  // reduce what fits.
  return (
    <section aria-label={label} className={styles.frame} style={{ height: `calc(${height}px * var(--text-scale))` }}>
      {children}
    </section>
  );
}
