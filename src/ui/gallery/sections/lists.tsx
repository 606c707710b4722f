/*
 * Shows rows, tables, cards and their empty states, using the shared samples for customers and
 * products. Rows and Groups keep the state for selecting, stepping and reordering, each for
 * itself; the rest is fixed. Most presses only raise a toast, which tells which handler ran.
 */
import { useState } from 'react';
import {
  AvatarListRow,
  Card,
  Checkbox,
  CollapsibleSection,
  DataTable,
  EmptyState,
  Grid,
  IconButton,
  KeyValueList,
  ListRow,
  MetaTitle,
  NoResults,
  OverflowActionRow,
  ProductImage,
  ProductListThumb,
  ReorderList,
  ResponsiveInsetCard,
  SalesStockQueueRow,
  Stack,
  Stage,
  Steps,
  Text,
  VirtualList,
} from '../../index.ts';
import { CUSTOMERS, CustomerRow, LONG_NAME, PRODUCT_COLUMNS, PRODUCTS, productRow, say } from '../samples.tsx';
import { Line, Specimen } from '../specimen.tsx';

/**
 * An inline picture, so no request is needed. The encoding matters: an unescaped # in the colours
 * would start a URL fragment and cut the image short.
 */
const TIN = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="#eee" d="M0 0h9v9H0z"/><rect x="2" y="1.5" width="5" height="6" rx=".6" fill="#c33"/><circle cx="4.5" cy="4.5" r="1.3" fill="#fec"/></svg>',
)}`;
/**
 * Claims to be a PNG but has no image data, so loading it fails and the image components have to
 * cope.
 */
const BROKEN = 'data:image/png,broken';
/**
 * Key and label are the same, which is why the current step can be held as Stock.
 */
const STEPS = ['Goods', 'Prices', 'Stock', 'Review'].map((label) => ({ key: label, label }));

function Rows() {
  // Holds a customer id, not an index. It starts at b, the customer with the long name, so the
  // selected look is seen on the row with the most text.
  const [chosen, setChosen] = useState('b');
  // The last row has three handlers with different toasts: Printed for the button inside it,
  // Pressed for the row and Held for a long press.
  return (
    <Grid min={420} align="start" gap="group">
      <VirtualList
        surface
        label="Customers"
        rows={CUSTOMERS}
        renderRow={(row) => (
          <CustomerRow customer={row} selected={row.id === chosen} onPress={() => setChosen(row.id)} />
        )}
      />
      <Stack>
        <AvatarListRow
          title="Suame Cold Store"
          titleBadge="New"
          subtitle="Suame"
          trailingValue="₵621.00"
          trailingLabel="Owes"
          showChevron
          onPress={say('Opened')}
        />
        <AvatarListRow title="CN-0047" subtitle="Tema Dry Goods" sign="receipt-outline" trailingValue="₵525.00" />
        <AvatarListRow title="Boadi Guest House" trailingBadge="Blocked" badgeTone="danger" selected />
        <Card padded={false}>
          <SalesStockQueueRow
            title={LONG_NAME}
            subtitle="On account · 15 Dec"
            trailingFull="₵1,291,921,000.00"
            trailingDisplay="₵1.3B"
            statusLabel="Packing"
            statusTone="primary"
            onPress={say('Opened')}
          />
          <ListRow
            title="Hold this row"
            middle={<Stage label="Packed" at={4} of={6} />}
            trailing={<IconButton icon="print-outline" label="Print the order" onPress={say('Printed')} />}
            onPress={say('Pressed')}
            onLongPress={say('Held')}
          />
        </Card>
      </Stack>
    </Grid>
  );
}

function Groups() {
  // Starts at the third of four steps, so there are steps on both sides of the current one.
  const [step, setStep] = useState('Stock');
  // Plain strings serve as key, spoken name and content alike, so they must be unique; two units
  // called Pack would share a key. The setter is passed as onReorder and stores the new order as
  // the whole list.
  const [units, setUnits] = useState(['Bottle', 'Pack', 'Crate', 'Pallet']);
  const [kept, setKept] = useState(false);
  // The order's actions differ in one respect each: Share is busy, Edit disabled and Void in the
  // danger tone. The sums agree, as ₵1,250.00 less ₵39.00 is ₵1,211.00, so change them together.
  return (
    <Grid min={420} align="start" gap="group">
      <Stack>
        <Steps label="Import" steps={STEPS} current={step} onSelect={setStep} />
        <ReorderList
          rows={units}
          keyExtractor={String}
          nameOf={String}
          renderRow={(unit) => <b>{unit}</b>}
          onReorder={setUnits}
        />
        <CollapsibleSection title="Printing" subtitle="Receipts and labels" icon="print-outline" badge={0}>
          <Checkbox label="Print a copy" checked={kept} onChange={setKept} />
        </CollapsibleSection>
      </Stack>
      <Stack>
        <ResponsiveInsetCard
          split
          padded
          header={<MetaTitle>Order 9D27C4</MetaTitle>}
          footer={
            <OverflowActionRow
              menuTitle="Order"
              actions={[
                { id: 'print', label: 'Print', icon: 'print-outline', onPress: say('Printed') },
                { id: 'share', label: 'Share', icon: 'share-outline', busy: true, onPress: say('Shared') },
                { id: 'edit', label: 'Edit', icon: 'create-outline', disabled: true, onPress: say('Edited') },
                { id: 'void', label: 'Void', icon: 'close', tone: 'danger', onPress: say('Voided') },
              ]}
            />
          }
        >
          <KeyValueList
            items={[
              { label: 'Customer', value: LONG_NAME },
              { label: 'Receipt', value: '2612-4C', mono: true },
            ]}
          />
          <KeyValueList
            items={[
              { label: 'Goods', value: '₵1,250.00' },
              { label: 'Discount', value: '₵-39.00', tone: 'success' },
              { label: 'Total', value: '₵1,211.00', strong: true },
            ]}
          />
        </ResponsiveInsetCard>
        <Grid min={160}>
          <Card onPress={say('Main catalog')}>Main catalog</Card>
          <Card selected onPress={say('Hospitality')}>
            Hospitality 2% <Text tone="muted">Selected</Text>
          </Card>
        </Grid>
      </Stack>
    </Grid>
  );
}

export default function Lists() {
  // The slice from 2 to 6 takes NP-3 to NP-6, and among them NP-5 has no stock, so both looks of
  // the status column appear. The small table keeps only the name column and has an empty array,
  // while the list beside it gets undefined: no rows given at all, as against none found. Among
  // the images, the broken local path is paired with a working thumbnail to show the fallback, and
  // others have no source or only a broken one.
  return (
    <Specimen
      title="Lists"
      about="A name, what matters about it, one figure. The name may take two lines; the figure never wraps."
    >
      <Rows />
      <DataTable label="Best sellers" columns={PRODUCT_COLUMNS} rows={PRODUCTS.slice(2, 6)} />
      <Grid align="start">
        <DataTable label="Nothing sold" columns={PRODUCT_COLUMNS.slice(0, 1)} rows={[]} />
        <VirtualList rows={undefined} renderRow={productRow} />
        <EmptyState
          title="No customers yet"
          description="Those who buy on account are kept here."
          actionLabel="Add customer"
          onAction={say('Added')}
        />
        <NoResults onClear={say('Cleared')} />
      </Grid>
      <Groups />
      <Line>
        <ProductImage imageUrl={TIN} />
        <ProductImage size="small" localPath={BROKEN} thumbnailUrl={TIN} alt="Fetched again" />
        <ProductImage size="thumbnail" />
        <ProductListThumb imageUrl={TIN} />
        <ProductListThumb imageUrl={BROKEN} />
      </Line>
    </Specimen>
  );
}
