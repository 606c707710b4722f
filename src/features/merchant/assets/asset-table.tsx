/*
 * Draws assets as a table in wide windows and as cards in narrow ones, from one set of cell
 * renderers. The columns depend on the type filter, and each finds its renderer by key. What a row
 * offers comes from the handlers its caller returns for it, combined with flags on the asset
 * itself. Catalog rows also show a product count, looked up by entity id in a result that may
 * still be loading.
 */
import { withShortSign } from '#lib/money.ts';
import { nounFor, numberText } from '#lib/quantity.ts';
import { dotted } from '#lib/values.ts';
import {
  type AssetType,
  CATALOG_SETUP_OPEN_LABEL,
  catalogRowDetailHref,
  type MerchantAsset,
} from '#services/merchant/assets/records.ts';
import { formatCatalogProductCount, wholeCount } from '#services/merchant/outlet-wizard/options.ts';
import { DataTable, LinkButton, type Loadable, Pressable, Row, StatusBadge, Text, useMinWidth } from '#ui/index.ts';
import { AssignedStoresDisclosure } from '../outlets/pieces.tsx';
import { useBusinessCurrency } from '../use-outlet-picker.ts';
import { ASSET_TYPE_META, AssetTypeIcon } from './asset-types.tsx';
import styles from './assets.module.css';

const TABLE_MIN_WINDOW_PX = 1200;

type Act = (asset: MerchantAsset) => void;
/**
 * Just the two fields the count needs, so a whole query result can be passed. A null entry reads
 * the same as a missing one.
 */
type Counts = Pick<Loadable<Record<string, number | null>>, 'data' | 'loading'>;

/** One that is left out is not offered. */
export interface RowHandlers {
  onView?: Act;
  onOpenCatalog?: Act;
  onDelete?: Act;
  onRetire?: Act;
}

/**
 * Leaves out Key Parameters for catalogs and warehouses and gives its share to Assigned Stores.
 * The flex total is 4 both ways, 2.15 + 1 + 0.85 with the column and 2.15 + 1.85 without, so Asset
 * Identity keeps its proportion. The literal keys let the compiler check that each column has a
 * renderer.
 */
function assetHubTableColumns(filter: AssetType | 'all') {
  const hasParams = filter !== 'catalog' && filter !== 'warehouse';
  const columns = [
    { key: 'type', label: 'Type', width: 68 },
    { key: 'identity', label: 'Asset Identity', flex: 2.15 },
    { key: 'params', label: 'Key Parameters', flex: 1 },
    { key: 'stores', label: 'Assigned Stores', flex: hasParams ? 0.85 : 1.85 },
    { key: 'status', label: 'Status', width: 124 },
    { key: 'actions', label: '', width: 216 },
  ] as const;
  return columns.filter(({ key }) => hasParams || key !== 'params');
}

function AssetIdentityCell({ asset, onOpenCatalog }: { asset: MerchantAsset; onOpenCatalog?: Act }) {
  const lines = (
    <>
      <Text weight="semiBold" lines={2}>
        {asset.name}
      </Text>
      <Text variant="sm" tone="muted" lines={1}>
        {dotted(asset.code, asset.catalogLabel)}
      </Text>
    </>
  );
  // Pressable only with both a handler and a detail link for the asset. The handler alone proves
  // nothing, since the list passes one for each row.
  if (!onOpenCatalog || !catalogRowDetailHref(asset)) return <div className={styles.cell}>{lines}</div>;
  return (
    <Pressable className={styles.cell} aria-label={`Open ${asset.name}`} onPress={() => onOpenCatalog(asset)}>
      {lines}
    </Pressable>
  );
}

/**
 * Falls back to the ready-made store text if the asset has no names to disclose. The cards pass a
 * prefix because they have no column heading to say what the text is.
 */
const AssetStoresCell = ({ asset, prefix }: { asset: MerchantAsset; prefix?: string }) => (
  <Text as="div" variant="sm" className={styles.cell}>
    <span>
      {prefix}
      {asset.assignedStoreNames ? <AssignedStoresDisclosure names={asset.assignedStoreNames} /> : asset.store}
    </span>
  </Text>
);

/**
 * Returns the figure, its caption and the spoken label, in the order in which the rail takes them
 * apart.
 */
function countWords(catalogId: string, { data, loading }: Counts) {
  const count = data?.[catalogId];
  // Tests the type rather than the truth of the value, so a catalog with 0 products shows 0. A
  // number already there is shown even during a reload; null or a missing id reads as Counting
  // while loading and as Unavailable otherwise.
  if (typeof count !== 'number') {
    return loading ? ['…', 'Counting', 'Product count loading'] : ['—', 'Unavailable', 'Product count unavailable'];
  }
  // One value feeds the figure, the noun and the label, so they cannot disagree.
  const whole = wholeCount(count);
  return [numberText(whole), nounFor(whole, 'product'), formatCatalogProductCount(whole)];
}

/**
 * The role and label let a screen reader say one phrase for the pair instead of two loose texts.
 */
function CatalogProductCountRail({ catalogId, counts }: { catalogId: string; counts: Counts }) {
  const [value, caption, label] = countWords(catalogId, counts);
  return (
    <span role="img" aria-label={label} className={styles.count}>
      <Text weight="semiBold" numeric>
        {value}
      </Text>
      <Text variant="xs" tone="muted">
        {caption}
      </Text>
    </span>
  );
}

/**
 * Delete and retire each need the asset's flag and the caller's handler: canDelete without
 * onDelete shows nothing, and neither does the reverse.
 */
function AssetRowActions({ asset, onView, onOpenCatalog, onDelete, onRetire }: { asset: MerchantAsset } & RowHandlers) {
  // Gives undefined without a handler, which React renders as nothing. The asset's name goes into
  // the label so that links with the same text in different rows can be told apart by ear.
  const link = (text: string, act: Act | undefined, danger?: true) =>
    act && (
      <LinkButton aria-label={`${text} ${asset.name}`} data-danger={danger} onPress={() => act(asset)}>
        {text}
      </LinkButton>
    );
  return (
    <div className={styles.actions}>
      {link(asset.editor ? 'Edit' : 'View', onView)}
      {catalogRowDetailHref(asset) && link(CATALOG_SETUP_OPEN_LABEL, onOpenCatalog)}
      {asset.canDelete && link(asset.deleteLabel ?? 'Delete', onDelete, true)}
      {asset.canRetire && link(asset.retireLabel ?? 'Delete', onRetire, true)}
    </div>
  );
}

interface AssetTableProps {
  assets: MerchantAsset[];
  filter: AssetType | 'all';
  counts: Counts;
  handlersOf(asset: MerchantAsset): RowHandlers;
}

/**
 * A row asks handlersOf for its handlers twice, in the identity and the actions cell, and does so
 * while rendering, so that function should stay cheap and free of side effects.
 */
export function AssetTable({ assets, filter, counts, handlersOf }: AssetTableProps) {
  const currency = useBusinessCurrency();
  const cells = {
    type: ({ type }: MerchantAsset) => (
      <span role="img" aria-label={ASSET_TYPE_META[type].label}>
        <AssetTypeIcon type={type} />
      </span>
    ),
    identity: (asset: MerchantAsset) => (
      <Row grow style={{ minWidth: 0 }}>
        <AssetIdentityCell asset={asset} onOpenCatalog={handlersOf(asset).onOpenCatalog} />
        {asset.type === 'catalog' && <CatalogProductCountRail catalogId={asset.entityId} counts={counts} />}
      </Row>
    ),
    params: ({ param1, param2 }: MerchantAsset) => (
      <div className={styles.cell}>
        <Text variant="sm" lines={2}>
          {withShortSign(param1, currency)}
        </Text>
        <Text variant="sm" tone="muted" lines={1}>
          {param2}
        </Text>
      </div>
    ),
    stores: (asset: MerchantAsset) => <AssetStoresCell asset={asset} />,
    // Only the exact text 'Inactive' turns the badge to a warning; any other status is neutral.
    status: ({ status }: MerchantAsset) => (
      <StatusBadge label={status} tone={status === 'Inactive' ? 'warning' : 'neutral'} />
    ),
    actions: (asset: MerchantAsset) => <AssetRowActions asset={asset} {...handlersOf(asset)} />,
  };
  // Below 1200 pixels asCards turns on, and the card calls the same cell renderers directly. It
  // does not go by the column list, so it shows the parameters line for catalogs and warehouses
  // too.
  return (
    <DataTable
      label="Assets"
      variant="list"
      rows={assets}
      columns={assetHubTableColumns(filter).map((column) => ({ ...column, render: cells[column.key] }))}
      asCards={!useMinWidth(TABLE_MIN_WINDOW_PX)}
      renderCard={(asset) => (
        <div className={styles.card}>
          <Row gap="md">
            {cells.type(asset)}
            {cells.identity(asset)}
          </Row>
          <Text variant="sm" tone="muted" lines={2}>
            {withShortSign(asset.param1, currency)} · {asset.param2}
          </Text>
          <AssetStoresCell asset={asset} prefix="Stores: " />
          <Row justify="space-between">
            {cells.status(asset)}
            {cells.actions(asset)}
          </Row>
        </div>
      )}
    />
  );
}
