/*
 * Joins the signed-in user, the screen size and the column preferences into what a report table
 * needs: the keys to show and the control that changes them. A choice in the picker goes back
 * through the same preference hook.
 */
import { useAuthStore } from '#state/auth-store.ts';
import { ColumnPicker, useResponsive } from '#ui/index.ts';
import { useReportFrameColumnPrefs } from '../frame/column-prefs.ts';
import styles from './order-report.module.css';

/** The columns that show, and the button that chooses them. A phone has no table. */
export function useColumnChoice(
  reportId: string,
  storeId: string,
  columns: readonly { key: string; label: string }[],
  defaultKeys: readonly string[],
) {
  const userId = useAuthStore((auth) => auth.user?.id);
  const { isMobile } = useResponsive();
  const availableKeys = columns.map(({ key }) => key);
  const { visibleKeys, choose } = useReportFrameColumnPrefs({ reportId, storeId, userId, availableKeys, defaultKeys });
  // On a phone this is false, which React draws as nothing.
  const picker = !isMobile && (
    <div className={styles.end}>
      <ColumnPicker columns={columns} value={visibleKeys} onChange={choose} />
    </div>
  );
  return { visible: visibleKeys, picker };
}
