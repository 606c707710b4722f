/*
 * Merchant-styled wrappers over the shared UI kit: a page header, a status label, a filled button
 * and a group of outlet filters. They keep no state; what changes without new props comes from the
 * page menu context, the network status and the theme mode. The caller owns the chosen outlet and
 * hears of a press through `onSelect`.
 */
import { type CSSProperties, type ReactNode, use } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  Button,
  FilterChip,
  HorizontalCarouselScrollView,
  Icon,
  type IconName,
  PageHeader,
  PageMenuContext,
  Row,
  Stack,
  StatusBadge,
  Text,
  type Tone,
  useThemeStore,
} from '#ui/index.ts';
import { merchantButtonFill } from './theme.ts';

export interface MerchantPageHeaderProps {
  eyebrow?: string;
  title: string;
  subtitle?: string;
  right?: ReactNode;
}

export function MerchantPageHeader({ right, style, ...text }: MerchantPageHeaderProps & { style?: CSSProperties }) {
  return (
    <div style={style}>
      <PageHeader {...text} menu={use(PageMenuContext)} actions={right} />
    </div>
  );
}

interface PillProps {
  label: string;
  tone?: Tone;
  backgroundColor?: string;
  color?: string;
  style?: CSSProperties;
}

export function MerchantStatusPill({ label, tone, backgroundColor, color, style }: PillProps) {
  // `style` is spread last, so a colour in it wins over `backgroundColor` and `color`.
  return <StatusBadge label={label} tone={tone} style={{ backgroundColor, color, ...style }} />;
}

interface GradientButtonProps {
  label: string;
  onPress(): void;
  disabled?: boolean;
  needsNetwork?: boolean;
  loading?: boolean;
  icon?: IconName;
  iconPosition?: 'start' | 'end';
  compact?: boolean;
  style?: CSSProperties;
}

export function MerchantGradientButton(props: GradientButtonProps) {
  const { label, icon, iconPosition = 'end', compact, style, needsNetwork, ...button } = props;
  const { isOnline } = useNetworkStatus();
  // Being offline disables only a button marked `needsNetwork`. The result is passed after
  // `{...button}`, so it replaces the plain `disabled` prop there.
  const disabled = button.disabled || (needsNetwork && !isOnline);
  const dark = useThemeStore((theme) => theme.mode === 'dark');
  const glyph = icon && <Icon name={icon} size={compact ? 16 : 18} />;
  // False spreads to nothing, so a disabled or loading button sets no fill here. The caller's
  // `style` comes later and wins in either state.
  const fill = !disabled && !button.loading && { background: merchantButtonFill(dark) };
  return (
    <Button {...button} disabled={disabled} size={compact ? 'chrome' : 'md'} style={{ ...fill, ...style }}>
      {iconPosition === 'start' && glyph}
      {label}
      {iconPosition === 'end' && glyph}
    </Button>
  );
}

interface ChipsProps {
  outlets: readonly { id: string; name: string }[];
  selectedId: string | null;
  onSelect(id: string): void;
  label?: string;
  /** One line that scrolls sideways, without the label above it. */
  scrolls?: boolean;
  style?: CSSProperties;
}

/** Draws nothing for a single outlet, so a screen can always place it. */
export function MerchantOutletPickerChips({
  outlets,
  selectedId,
  onSelect,
  label = 'Outlet',
  scrolls,
  style,
}: ChipsProps) {
  if (outlets.length < 2) return null;
  // A `selectedId` that is null or belongs to no listed outlet leaves every chip unselected.
  const chips = outlets.map(({ id, name }) => (
    <FilterChip key={id} label={name} selected={id === selectedId} onPress={() => onSelect(id)} />
  ));
  // With `scrolls` the visible label goes, but the group keeps it as its accessible name.
  return (
    <Stack role="group" aria-label={label} gap="sm" style={style}>
      {scrolls ? (
        <HorizontalCarouselScrollView>{chips}</HorizontalCarouselScrollView>
      ) : (
        <>
          <Text variant="sm" weight="semiBold">
            {label}
          </Text>
          <Row wrap>{chips}</Row>
        </>
      )}
    </Stack>
  );
}
