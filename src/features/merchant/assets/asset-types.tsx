/*
 * Gives each asset type its label, icon and colour, and draws the icon from that table.
 */
import type { AssetType } from '#services/merchant/assets/records.ts';
import { Icon, type IconName } from '#ui/index.ts';
import styles from './assets.module.css';

/**
 * Keyed by AssetType, so a type added to the union fails to compile until it has an entry here.
 */
export const ASSET_TYPE_META: Record<AssetType, { label: string; icon: IconName; color: string }> = {
  product: { label: 'Product', icon: 'cube-outline', color: 'var(--primary-ink)' },
  catalog: { label: 'Catalog', icon: 'book-outline', color: 'var(--primary-ink)' },
  warehouse: { label: 'Warehouse', icon: 'business-outline', color: 'var(--success-ink)' },
  supplier: { label: 'Supplier', icon: 'car-outline', color: 'var(--warning-ink)' },
  staff: { label: 'Staff', icon: 'people-outline', color: 'var(--primary-ink)' },
};

/**
 * The label shows as a tooltip on hover.
 */
export function AssetTypeIcon({ type }: { type: AssetType }) {
  const { label, icon, color } = ASSET_TYPE_META[type];
  return (
    <span className={styles.type} style={{ color }} title={label}>
      <Icon name={icon} size={18} />
    </span>
  );
}
