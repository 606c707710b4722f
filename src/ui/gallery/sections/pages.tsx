/*
 * Puts whole-page layouts on show, filled with sample products and customers. The default export
 * frames each screen, and the screens keep what is pressed or typed in state of their own, so
 * nothing passes from one frame to the next and it is gone once they unmount. Rows come from the
 * shared samples, and actions such as adding or exporting go to `say` with a label. One component,
 * `Work`, is drawn twice, with and without `follow`, and gives two different pages.
 */
import { useState } from 'react';
import { sleep } from '#lib/async.ts';
import {
  Button,
  Card,
  type Column,
  ColumnPicker,
  DataTable,
  DetailPane,
  FilterChip,
  FilterToolbarRow,
  FormGroup,
  FormScreenLayout,
  FormWide,
  HorizontalCarouselScrollView,
  ListPane,
  ListRow,
  MasterDetailShell,
  Money,
  PATTERN_B_SPLIT_MIN,
  Page,
  PageHeader,
  PageHeaderActions,
  Panel,
  ProductListThumb,
  SearchField,
  Section,
  Stack,
  Steps,
  Text,
  TextArea,
  TextField,
  Total,
  VirtualGrid,
  VirtualList,
  WorkPage,
} from '../../index.ts';
import {
  CUSTOMERS,
  type Customer,
  CustomerRow,
  Frame,
  LONG_NAME,
  PRODUCT_COLUMNS,
  PRODUCTS,
  type Product,
  productRow,
  say,
} from '../samples.tsx';
import { Specimen } from '../specimen.tsx';

/**
 * Each name is the chip's key, its label and the value kept in state, so no name may stand here
 * twice. 'All' has to stay, as `Shelves` starts with it.
 */
const SHELVES = [
  'All',
  'Drinks',
  'Rice and grains',
  'Tins',
  'Soap',
  'Spices',
  'Oil',
  'Frozen',
  'Baby',
  'Biscuits',
  'Dairy',
];
/**
 * `as const` keeps the keys as literal types, from which `Work` derives the type of its stage. A
 * stage added here is allowed there at once, and a misspelt key does not compile.
 */
const STAGES = [
  { key: 'new', label: 'New' },
  { key: 'confirmed', label: 'Confirmed', icon: 'thumbs-up-outline' },
  { key: 'packing', label: 'Packing', icon: 'cube-outline' },
  { key: 'packed', label: 'Packed', icon: 'archive-outline' },
  { key: 'out', label: 'Out for delivery', icon: 'bicycle-outline' },
  { key: 'delivered', label: 'Delivered', icon: 'checkmark-done-outline' },
] as const;

/**
 * Exactly one chip is selected at a time: a press stores that chip's name, and pressing the
 * selected one again changes nothing. The choice stays in here and does not filter the rows of the
 * page around it.
 */
function Shelves() {
  const [shelf, setShelf] = useState('All');
  return (
    <HorizontalCarouselScrollView role="group" aria-label="Shelves">
      {SHELVES.map((name) => (
        <FilterChip key={name} label={name} selected={name === shelf} onPress={() => setShelf(name)} />
      ))}
    </HorizontalCarouselScrollView>
  );
}

/**
 * The search text and the visible columns live here, and the table is worked out from both on each
 * render. An empty search hands over `PRODUCTS` itself and not a copy. Otherwise a name matches if
 * it contains the text anywhere, whatever the case: "COLA" finds "Cola 350 ml". The text is not
 * trimmed, so spaces count too.
 */
function LookUp() {
  const [search, setSearch] = useState('');
  // Starts with the key of each column, so all are visible until the picker hands back another
  // list.
  const [columns, setColumns] = useState(PRODUCT_COLUMNS.map(({ key }) => key));
  return (
    <Page
      title="Products"
      onRefresh={() => sleep(800)}
      toolbar={<SearchField placeholder="Search products" value={search} onChange={setSearch} />}
      actions={
        <PageHeaderActions
          actions={[
            { key: 'filters', label: 'Filters', icon: 'filter-outline', badgeCount: 2, onPress: say('Filters') },
            { key: 'add', label: 'Add product', icon: 'add', primary: true, onPress: say('Added') },
          ]}
          exportMenu={{ items: ['CSV', 'PDF'].map((label) => ({ key: label, label, onPress: say(label) })) }}
        />
      }
    >
      <FilterToolbarRow leading={<ColumnPicker columns={PRODUCT_COLUMNS} value={columns} onChange={setColumns} />}>
        <Stack grow>
          <Shelves />
        </Stack>
      </FilterToolbarRow>
      <DataTable
        variant="list"
        label="All products"
        columns={PRODUCT_COLUMNS}
        visibleColumns={columns}
        rows={search ? PRODUCTS.filter(({ name }) => name.toLowerCase().includes(search.toLowerCase())) : PRODUCTS}
        onRowPress={({ name }) => say(name)()}
        renderCard={productRow}
      />
    </Page>
  );
}

/**
 * Built once, outside any component, so the table gets the same array on each render. The month
 * names double as column keys and must differ from each other and from 'name'.
 */
const MONTH_COLUMNS: Column<Product>[] = [
  { key: 'name', label: 'Product', width: 220 },
  ...['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'].map(
    (label, month): Column<Product> => ({
      key: label,
      label,
      align: 'right',
      // The index starts at 0, hence the 1 added: a stock of 10 reads 10 under Jan, 20 under Feb
      // and 120 under Dec.
      render: ({ stock }) => stock * (month + 1),
    }),
  ),
];

/**
 * Without `follow` this is a page of tiles with shelf chips on top and no way back; a press on a
 * tile opens the panel. With it the title is a long name, a back action appears, the chips go and
 * a list takes the place of the tiles. Both forms share the same panel.
 */
function Work({ follow }: { follow?: 'before' }) {
  const [open, setOpen] = useState(false);
  const [stage, setStage] = useState<(typeof STAGES)[number]['key']>('packed');
  // The product pressed is not remembered: each tile opens the same panel. This is the one place
  // that sets `open` to true; the list draws its rows with `productRow` instead.
  const tile = ({ name, price }: Product) => (
    <Card onPress={() => setOpen(true)}>
      <ProductListThumb size={48} />
      <Text variant="sm" weight="semiBold" lines={1}>
        {name}
      </Text>
      <Money cents={price} currency="GHS" weight="bold" />
    </Card>
  );
  // The stage can be set to any step, forward or back, as the pressed key goes straight into
  // state. The total is written by hand in cents and has to agree with the lines below: 316.00 +
  // 760.00 = 1,076.00, which is 107600.
  const panel = (
    <Panel
      title="Efua's Chop Bar"
      top={<Steps label="Stage" steps={STAGES} current={stage} onSelect={setStage} />}
      footer={
        <>
          <Total label="Owes" note="CoD · 17 Dec" cents={107600} currency="GHS" />
          <Button size="next" title="Send out" keyHint="Enter" />
        </>
      }
    >
      <ListRow title="Cola 350 ml" subtitle="2 crates" value="₵316.00" onPress={say('Cola')} />
      <ListRow title="Perfumed rice 5 kg" subtitle="1 bale" value="₵760.00" />
    </Panel>
  );
  return (
    <WorkPage
      title={follow ? LONG_NAME : 'Goods'}
      onBack={follow && say('Back')}
      top={!follow && <Shelves />}
      panel={panel}
      follow={follow}
      panelOpen={open}
      onPanelClose={() => setOpen(false)}
    >
      {follow ? (
        <VirtualList surface rows={PRODUCTS} renderRow={productRow} />
      ) : (
        <VirtualGrid rows={PRODUCTS} renderRow={tile} rowHeight={136} />
      )}
    </WorkPage>
  );
}

/**
 * Holds its own text, which starts empty. `Records` gives it the customer's id as key, so choosing
 * another customer mounts a new one; without that key, words typed for one customer would stand
 * under the next.
 */
function Agreement() {
  const [agreed, setAgreed] = useState('');
  return <TextField label="What was agreed" value={agreed} onChange={setAgreed} />;
}

/**
 * `chosen` is the customer object itself, and undefined means that none is chosen. Closing the
 * detail goes back to undefined. The detail is built in that case too, which is why each read of
 * `chosen` there allows for its absence.
 */
function Records() {
  const [chosen, setChosen] = useState<Customer>();
  // Compares by identity, which works because the rows and the stored choice are the same objects
  // out of `CUSTOMERS`. A copy with an equal id would not be marked as selected.
  const row = (customer: Customer) => (
    <CustomerRow customer={customer} selected={customer === chosen} onPress={() => setChosen(customer)} />
  );
  return (
    <MasterDetailShell
      splitMinWidth={PATTERN_B_SPLIT_MIN}
      onClose={() => setChosen(undefined)}
      coverTitle="Customer"
      hasSelection={chosen !== undefined}
      first={CUSTOMERS[0]}
      openFirst={setChosen}
      master={
        <ListPane header={<PageHeader compact title="Customers" subtitle="4 at this outlet, 2 owe money" />}>
          <VirtualList rows={CUSTOMERS} renderRow={row} />
        </ListPane>
      }
      detail={
        <DetailPane>
          <Section title={chosen?.name ?? ''} hint={chosen?.about} action={<Button title="Record payment" />}>
            <Money cents={chosen?.owes} currency="GHS" lead />
            <Agreement key={chosen?.id} />
          </Section>
        </DetailPane>
      }
    />
  );
}

/**
 * All answers sit in one record under the label of their field, so a label is both what is read
 * and the key, and two fields may not share one. The prefilled answer shows only as long as its
 * key matches the label 'Business name' letter by letter.
 */
function Form() {
  const [answers, setAnswers] = useState<Record<string, string>>({ 'Business name': LONG_NAME });
  // Called as a function and not drawn as a component: a component defined in here would be a new
  // type on each render, and its input would be remounted and lose the focus at each letter. A
  // label without an answer yet reads as an empty string.
  const field = (label: string) => (
    <TextField
      label={label}
      value={answers[label] ?? ''}
      onChange={(text) => setAnswers({ ...answers, [label]: text })}
    />
  );
  return (
    <FormScreenLayout
      title="Receive goods"
      subtitle="As the waybill lists them"
      onBack={say('Back')}
      onSubmit={say('Accepted')}
      footer={
        <>
          <Total label="Total inward value" note="Lines 7" cents={7241150} currency="GHS" />
          <Button type="submit" size="next" title="Accept delivery" />
        </>
      }
    >
      <FormGroup title="From whom">
        <FormWide>{field('Business name')}</FormWide>
        {field('Waybill')}
        {field('Driver')}
      </FormGroup>
    </FormScreenLayout>
  );
}

/**
 * Unlike `Form`, this passes neither a submit action nor a footer: each change goes straight into
 * state.
 */
function Setting() {
  const [footer, setFooter] = useState('Goods sold are not returnable.');
  return (
    <FormScreenLayout title="Receipts" subtitle="Saved as you type" onBack={say('Back')}>
      <TextArea label="Receipt footer" rows={6} value={footer} onChange={setFooter} />
    </FormScreenLayout>
  );
}

export default function Pages() {
  return (
    <Specimen title="Pages" about="The tables, the tiles and the list hold 20,000 rows each.">
      <Frame label="Look something up">
        <LookUp />
      </Frame>
      <Frame label="Compare many figures" height={400}>
        <Page title="Sold by month">
          <DataTable label="Sold by month" columns={MONTH_COLUMNS} rows={PRODUCTS} />
        </Page>
      </Frame>
      <Frame label="Work through many things">
        <Work />
      </Frame>
      <Frame label="Settle one thing">
        <Work follow="before" />
      </Frame>
      <Frame label="Leaf through records" height={400}>
        <Records />
      </Frame>
      <Frame label="Type in a paper" height={480}>
        <Form />
      </Frame>
      <Frame label="Change a setting" height={300}>
        <Setting />
      </Frame>
    </Specimen>
  );
}
