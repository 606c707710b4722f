/*
 * Draws the side menu: a header, a scrolling list of sections and a footer. SideNavigation hands
 * each option to the memoised Option, which picks a plain row, a popover beside a collapsed menu,
 * or a fold that opens in place; all of them draw their button through OptionRow. A press travels
 * back through one stable callback to the onSelect of the latest render. Which folds are open
 * comes from useRestingMenu, and the scroll position lives in the caller's `place` object, which
 * is changed in place without a new drawing.
 */
import { type ComponentProps, memo, type ReactNode, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { afterFrame } from '#lib/async.ts';
import { isEqual } from '#lib/values.ts';
import type { Path } from '#platform/navigation.ts';
import { CountBadge, cx, Icon, Popover, Tooltip, useReveal } from '#ui/index.ts';
import { useScreensAtHand } from '../routing/preload.ts';
import { preloadRoute } from '../routing/routes.ts';
import { type DrawerOption, type DrawerSection, isOptionActive } from './menu-model.ts';
import { NavIcon } from './nav-icons.tsx';
import { useRestingMenu } from './resting-menu.ts';
import styles from './side-navigation.module.css';

interface OptionProps {
  option: DrawerOption;
  /** Of the page in view. */
  path: string;
  collapsed?: boolean;
  nested?: boolean;
  onSelect(option: DrawerOption): void;
}

type RowProps = Omit<OptionProps, 'onSelect'> & ComponentProps<'button'>;

/**
 * The caller's props are spread after the label and the preload, so they can replace them, as Fold
 * does with aria-label. className comes after the spread, so one that is passed in has no effect.
 * The preload starts at pointer down, ahead of the click, and only for an option with an href.
 */
function OptionRow({ option, path, collapsed, nested, children, ...button }: RowProps) {
  // React writes a false aria-current out as "false", which the selector in SideNavigation does
  // not match, so only active rows are found there.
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
      {option.badgeCount ? <CountBadge count={option.badgeCount} corner={collapsed && 'calm'} /> : null}
      {children}
    </button>
  );
  return collapsed ? (
    <Tooltip text={option.label} side="right" showOnHold>
      {row}
    </Tooltip>
  ) : (
    row
  );
}

/**
 * The child rows are not told that the menu is collapsed, so they show their labels. They are
 * drawn as OptionRow and not as Option, so a flyout is one level deep.
 */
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

function Fold({ onSelect, ...row }: OptionProps) {
  const { option, path } = row;
  const { folds, fold } = useRestingMenu();
  // A fold that was set by hand wins over the default. It has to be ?? here: with || a stored
  // false would count as no choice, and the parent of the current page could not be closed.
  const open = folds[option.key] ?? isOptionActive(option, path);
  const children = useReveal<HTMLDivElement>(open);
  return (
    <>
      <OptionRow
        {...row}
        aria-label={`${open ? 'Collapse' : 'Expand'} ${option.label}`}
        aria-expanded={open}
        onClick={() => fold(option.key, !open)}
      >
        <Icon name="chevron-forward-outline" size={18} className={styles.chevron} />
      </OptionRow>
      {open && (
        <div className={styles.children} ref={children}>
          {option.children?.map((child) => (
            <Option key={child.key} option={child} path={path} nested onSelect={onSelect} />
          ))}
        </div>
      )}
    </>
  );
}

/** Menus are built anew at each drawing. Another page concerns the row that it leaves and the one that it comes to. */
const Option = memo(function Option({ onSelect, ...row }: OptionProps) {
  // Only a missing list of children makes a plain row; an empty array still counts as a parent.
  if (!row.option.children) return <OptionRow {...row} onClick={() => onSelect(row.option)} />;
  const Parent = row.collapsed ? Flyout : Fold;
  return <Parent {...row} onSelect={onSelect} />;
}, isEqual);

export interface SideNavigationProps extends Omit<OptionProps, 'option' | 'nested'> {
  sections: DrawerSection[];
  header: ReactNode;
  footer: ReactNode;
  /** After the last section. */
  children?: ReactNode;
  /** How far it is scrolled, kept for the next menu that is drawn in its place. */
  place?: { scrollTop: number };
}

/**
 * Depth first, the option's own page before those of its children: '/a' with children '/b' and
 * '/c' gives all three in that order. A parent without an href adds only its children.
 */
const screensOf = ({ href, children = [] }: DrawerOption): Path[] => [
  ...(href ? [href] : []),
  ...children.flatMap(screensOf),
];

export function SideNavigation(props: SideNavigationProps) {
  const { sections, header, footer, children, place, onSelect, ...shared } = props;
  // Option is memoised on all its props, so a new onSelect at each drawing would undo that. The
  // rows get `select`, which stays the same and looks up the latest handler here when it is
  // pressed.
  const chosen = useRef(onSelect);
  useLayoutEffect(() => {
    chosen.current = onSelect;
  });
  const select = useCallback((option: DrawerOption) => chosen.current(option), []);
  const list = useRef<HTMLDivElement>(null);
  // Before the browser paints, so that the list is not seen at its top first. `place` must stay
  // the same object between drawings, or this would run again.
  useLayoutEffect(() => {
    if (place && list.current) list.current.scrollTop = place.scrollTop;
  }, [place]);
  // Also once rows have come that wait for a right.
  const rowCount = sections.flatMap(({ options }) => options).length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: either may put the current row out of view
  useEffect(() => {
    // The new page comes first, which would be laid out twice.
    afterFrame(() => {
      // In document order, so an open child comes after its parent: with the parent at 0 and the
      // child at 1, item(1) is the child. With no match item finds nothing and the scroll is
      // skipped.
      const current = list.current?.querySelectorAll('[aria-current="page"], [aria-current="true"]');
      current?.item(current.length - 1)?.scrollIntoView({ block: 'nearest' });
    });
  }, [shared.path, rowCount]);
  useScreensAtHand(sections.flatMap(({ options }) => options.flatMap(screensOf)));
  return (
    <nav aria-label="Workspace" className={cx(styles.navigation, shared.collapsed && styles.rail)}>
      {header}
      <div
        ref={list}
        className={styles.list}
        onScroll={place && (({ currentTarget }) => (place.scrollTop = currentTarget.scrollTop))}
      >
        {sections.flatMap(({ title, options }) => [
          title && !shared.collapsed && (
            <p key={title} className={cx('eyebrow', styles.title)}>
              {title}
            </p>
          ),
          ...options.map((option) => (
            <Option
              key={option.key}
              option={option}
              collapsed={shared.collapsed}
              path={isOptionActive(option, shared.path) ? shared.path : ''}
              onSelect={select}
            />
          )),
        ])}
        {children}
      </div>
      <div className={styles.footer}>{footer}</div>
    </nav>
  );
}
