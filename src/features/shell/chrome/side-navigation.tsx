import { type ComponentProps, type ReactNode, useState } from 'react';
import type { Path } from '#platform/navigation.ts';
import { CountBadge, cx, Icon, Popover, Tooltip } from '#ui/index.ts';
import { useScreensAtHand } from '../routing/preload.ts';
import { preloadRoute } from '../routing/routes.ts';
import { type DrawerOption, type DrawerSection, isOptionActive } from './menu-model.ts';
import { NavIcon } from './nav-icons.tsx';
import styles from './side-navigation.module.css';

interface OptionProps {
  option: DrawerOption;
  /** The current path, with its group. */
  path: string;
  collapsed?: boolean;
  nested?: boolean;
  onSelect(option: DrawerOption): void;
}

type RowProps = Omit<OptionProps, 'onSelect'> & ComponentProps<'button'>;

function OptionRow({ option, path, collapsed, nested, children, ...button }: RowProps) {
  const active = isOptionActive(option, path);
  const row = (
    <button
      type="button"
      aria-label={option.label}
      aria-description={option.badgeCount ? String(option.badgeCount) : undefined}
      aria-current={active && (option.children ? 'true' : 'page')}
      onPointerDownCapture={() => option.href && preloadRoute(option.href)}
      {...button}
      className={cx(styles.item, nested && styles.nested)}
    >
      <NavIcon name={option.icon} size={nested ? 16 : 20} focused={active} />
      {!collapsed && (
        <span className={cx(styles.label, 'clip')}>
          {option.label}
          {option.hint && <small className="muted clip">{option.hint}</small>}
        </span>
      )}
      {option.badgeCount ? <CountBadge count={option.badgeCount} corner={collapsed} /> : null}
      {children}
    </button>
  );
  return collapsed ? (
    <Tooltip text={option.label} side="right">
      {row}
    </Tooltip>
  ) : (
    row
  );
}

function Flyout({ onSelect, ...row }: OptionProps) {
  const { option, path } = row;
  return (
    <Popover
      trigger={<OptionRow {...row} />}
      label={option.label}
      side="right"
      align="start"
      width={264}
      className={styles.flyout}
    >
      {(close) =>
        option.children?.map((child) => (
          <OptionRow
            key={child.key}
            option={child}
            path={path}
            onClick={() => {
              close();
              onSelect(child);
            }}
          />
        ))
      }
    </Popover>
  );
}

const bringIntoView = (children: HTMLElement | null): void => children?.scrollIntoView({ block: 'nearest' });

function Fold({ onSelect, ...row }: OptionProps) {
  const { option, path } = row;
  const [chosen, setChosen] = useState<boolean>();
  const open = chosen ?? isOptionActive(option, path);
  return (
    <>
      <OptionRow
        {...row}
        aria-label={`${open ? 'Collapse' : 'Expand'} ${option.label}`}
        aria-expanded={open}
        onClick={() => setChosen(!open)}
      >
        <Icon name="chevron-forward-outline" size={18} className={styles.chevron} />
      </OptionRow>
      {open && (
        <div className={styles.children} ref={chosen ? bringIntoView : undefined}>
          {option.children?.map((child) => (
            <Option key={child.key} option={child} path={path} nested onSelect={onSelect} />
          ))}
        </div>
      )}
    </>
  );
}

function Option({ onSelect, ...row }: OptionProps) {
  if (!row.option.children) return <OptionRow {...row} onClick={() => onSelect(row.option)} />;
  const Parent = row.collapsed ? Flyout : Fold;
  return <Parent {...row} onSelect={onSelect} />;
}

interface SideNavigationProps extends Omit<OptionProps, 'option' | 'nested'> {
  sections: DrawerSection[];
  header: ReactNode;
  footer: ReactNode;
  /** After the last section. */
  children?: ReactNode;
}

const screensOf = ({ href, children = [] }: DrawerOption): Path[] => [
  ...(href ? [href] : []),
  ...children.flatMap(screensOf),
];

export function SideNavigation({ sections, header, footer, children, ...shared }: SideNavigationProps) {
  useScreensAtHand(sections.flatMap(({ options }) => options.flatMap(screensOf)));
  return (
    <nav aria-label="Workspace" className={cx(styles.navigation, shared.collapsed && styles.rail)}>
      {header}
      <div className={styles.list}>
        {sections.flatMap(({ title, options }) => [
          title && !shared.collapsed && (
            <p key={title} className={cx('eyebrow', styles.title)}>
              {title}
            </p>
          ),
          ...options.map((option) => <Option key={option.key} option={option} {...shared} />),
        ])}
        {children}
      </div>
      <div className={styles.footer}>{footer}</div>
    </nav>
  );
}
