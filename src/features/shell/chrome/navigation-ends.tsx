// The head and the foot of a side navigation.
import { personName } from '#lib/trade/people/person-name.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Avatar, cx, getInitials, Icon, Tooltip } from '#ui/index.ts';
import { sideMenuFooterHint, sideMenuFooterLabel } from './menu-footer.ts';
import styles from './side-navigation.module.css';

/**
 * Shared by the head and the foot, which keep no state of their own about folding.
 */
interface PartProps {
  /** Of the outlet or the business. */
  name: string;
  collapsed: boolean;
  onPress(): void;
}

/**
 * Collapsed, the button shows just the initials, so the tooltip with the full name is enabled only
 * then. The `aria-label` tells what a press will do, not which outlet it is.
 */
export function NavigationHeader({ name, collapsed, onPress }: PartProps) {
  return (
    <Tooltip text={name} side="right" showOnHold disabled={!collapsed}>
      <button
        type="button"
        aria-label={collapsed ? 'Expand navigation' : 'Collapse navigation'}
        className={cx(styles.item, styles.outlet)}
        onClick={onPress}
      >
        <span className={styles.initial}>{getInitials(name)}</span>
        {!collapsed && <span className={styles.label}>{name}</span>}
        {!collapsed && <Icon name="chevron-back-outline" size={18} />}
      </button>
    </Tooltip>
  );
}

export function NavigationPerson({ name: workspace, role, collapsed, onPress }: PartProps & { role: string | null }) {
  const user = useAuthStore((state) => state.user);
  // `name` may be the workspace's here, which is why the avatar asks `personName` for itself: an
  // owner labelled with the outlet's name still has their own avatar. Without a role `jobTitle` is
  // null, and the hint shrinks to the username, as in `• ann`.
  const { name, username, jobTitle } = sideMenuFooterLabel(workspace, user, role);
  return (
    <button
      type="button"
      aria-label={`Profile: ${username}`}
      className={cx(styles.item, styles.person)}
      onClick={onPress}
    >
      <Avatar name={personName(user) ?? ''} seed={user?.id} size={40} />
      {!collapsed && (
        <span className={cx(styles.label, 'clip')}>
          {name}
          <small className="muted clip">{sideMenuFooterHint(jobTitle, username)}</small>
        </span>
      )}
    </button>
  );
}
