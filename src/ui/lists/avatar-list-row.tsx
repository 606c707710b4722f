import type { ReactNode } from 'react';
import { StatusBadge } from '../controls/badge.tsx';
import type { IconName } from '../controls/icon.tsx';
import { Text } from '../controls/text.tsx';
import type { Tone } from '../theme/tones.ts';
import { Avatar } from './avatar.tsx';
import { ListRow, type ListRowProps } from './list-row.tsx';

type RowBasics = Pick<ListRowProps, 'showChevron' | 'selected' | 'onPress' | 'onLongPress'>;

interface AvatarListRowProps
  extends RowBasics,
    Pick<ListRowProps, 'subtitle' | 'variant' | 'dense' | 'accessibilityLabel' | 'trailing' | 'className'> {
  title: string;
  titleBadge?: ReactNode;
  trailingValue?: string;
  /** The full text, where `trailingValue` is a short form. */
  trailingFull?: string;
  /** A word on how the value stands, in `trailingTone`. */
  trailingLabel?: string;
  trailingTone?: Tone;
  /** The same as a pill. */
  trailingValueBadge?: string;
  trailingValueBadgeTone?: Tone;
  trailingMeta?: string;
  /** A pill in place of the value and its words. */
  trailingBadge?: string;
  badgeTone?: Tone;
  avatarSeed?: string | null;
  /** Of a thing, in place of initials. Its picture is a square. */
  sign?: IconName;
  avatarSize?: number;
  avatarImageUrl?: string | null;
  avatarThumbnailUrl?: string | null;
  avatarLocalPath?: string | null;
}

function Standing(props: AvatarListRowProps) {
  const {
    trailingLabel,
    trailingTone = 'warning',
    trailingValueBadge,
    trailingValueBadgeTone = 'primary',
    trailingMeta,
  } = props;
  return (
    <>
      {trailingLabel && (
        <Text as="div" tone={trailingTone}>
          {trailingLabel}
        </Text>
      )}
      {trailingValueBadge && <StatusBadge label={trailingValueBadge} tone={trailingValueBadgeTone} />}
      {trailingMeta && (
        <Text as="div" weight="medium">
          {trailingMeta}
        </Text>
      )}
    </>
  );
}

/** The row of a customer, a supplier, a product: a `ListRow` that starts with its picture, its initials or its sign. */
export function AvatarListRow(props: AvatarListRowProps) {
  const {
    title,
    titleBadge,
    variant = 'card',
    sign,
    trailingBadge,
    trailingLabel,
    trailingValueBadge,
    trailingMeta,
  } = props;
  const card = variant === 'card';
  const figure = trailingBadge
    ? { note: <StatusBadge label={trailingBadge} tone={props.badgeTone} /> }
    : {
        value: props.trailingValue,
        fullValue: props.trailingFull,
        note: (trailingLabel || trailingValueBadge || trailingMeta) && <Standing {...props} />,
      };
  return (
    <ListRow
      {...props}
      {...figure}
      variant={variant}
      titleBadge={
        typeof titleBadge === 'string' ? titleBadge && <StatusBadge label={titleBadge} tone="primary" /> : titleBadge
      }
      leading={
        <Avatar
          name={title}
          seed={props.avatarSeed}
          sign={sign}
          size={props.avatarSize ?? (card ? 40 : 36)}
          borderRadius={card ? 12 : sign ? 10 : 999}
          imageUrl={props.avatarImageUrl}
          thumbnailUrl={props.avatarThumbnailUrl}
          localPath={props.avatarLocalPath}
        />
      }
    />
  );
}

interface QueueRowProps extends RowBasics {
  title: string;
  subtitle: string;
  trailingFull: string;
  /** Its short form. */
  trailingDisplay?: string;
  statusLabel: string;
  statusTone?: Tone;
  avatarSeed?: string | null;
  sign?: IconName;
}

/** An order or a delivery that waits: who, how much, how it stands. */
export function SalesStockQueueRow({
  trailingFull,
  trailingDisplay,
  statusLabel,
  statusTone,
  avatarSeed,
  sign,
  ...row
}: QueueRowProps) {
  return (
    <ListRow
      {...row}
      leading={<Avatar name={row.title} seed={avatarSeed} sign={sign} />}
      value={trailingDisplay ?? trailingFull}
      fullValue={trailingFull}
      note={statusLabel}
      noteTone={statusTone}
      accessibilityLabel={[row.title, row.subtitle, trailingFull, statusLabel].filter(Boolean).join('. ')}
    />
  );
}
