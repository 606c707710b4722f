/*
 * Shows the theme store's mode as a switch and flips it when pressed; it keeps no state of its
 * own, so several toggles agree.
 */
import { cx } from '../cx.ts';
import { useThemeStore } from '../theme/theme-store.ts';
import { Pressable } from './button.tsx';
import { Icon } from './icon.tsx';
import styles from './theme-toggle.module.css';

export function ThemeToggle({ onDark }: { onDark?: boolean }) {
  const { mode, toggleTheme } = useThemeStore();
  // Any mode other than `dark` reads as switched off.
  const dark = mode === 'dark';
  return (
    <Pressable
      role="switch"
      aria-label="Dark mode"
      aria-checked={dark}
      className={cx(styles.toggle, onDark && styles.onDark)}
      onPress={toggleTheme}
    >
      <span className={styles.track}>
        <span className={styles.knob}>
          <Icon name={dark ? 'moon' : 'sunny'} size={14} />
        </span>
      </span>
    </Pressable>
  );
}
