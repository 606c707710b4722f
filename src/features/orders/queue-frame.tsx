import type { MouseEvent, ReactNode } from 'react';
import {
  type FirstRecord,
  IconButton,
  MasterDetailShell,
  PATTERN_B_SPLIT_MIN,
  Page,
  type PageHeaderProps,
  Row,
  ScreenWrapper,
  Stack,
  StickyFooter,
  Text,
  useMasterDetailSplit,
} from '#ui/index.ts';
import styles from './queue.module.css';

export const useQueueSplit = (): boolean => useMasterDetailSplit(PATTERN_B_SPLIT_MIN);

/** A `DetailPane` that has the screen to itself. */
export const DetailScreen = ({ children }: { children: ReactNode }) => (
  <ScreenWrapper>
    <div className={styles.alone}>{children}</div>
  </ScreenWrapper>
);

/** The step after this one appears here at once, and the second half of a double click must not take it. */
export const ignoreSecondClick = (event: MouseEvent) => event.detail > 1 && event.stopPropagation();

export const StepFooter = ({ children }: { children: ReactNode }) => (
  <div className={styles.footer} onClickCapture={ignoreSecondClick}>
    <StickyFooter>{children}</StickyFooter>
  </div>
);

interface QueueFrameProps<Item> extends PageHeaderProps, FirstRecord<Item> {
  top?: ReactNode;
  list: ReactNode;
  detail: ReactNode;
  emptyDetail: ReactNode;
  /** On a phone the detail then takes the place of the list. */
  detailOpen?: boolean;
  onCloseDetail?(): void;
}

/** A queue, and the one thing of it that is being worked on. */
export function QueueFrame<Item>(props: QueueFrameProps<Item>) {
  const { top, list, detail, first, openFirst, emptyDetail, detailOpen, onCloseDetail, ...header } = props;
  return (
    <Page scrollable={false} {...header}>
      {top}
      <MasterDetailShell
        splitMinWidth={PATTERN_B_SPLIT_MIN}
        masterShare={0.36}
        master={list}
        hasSelection={Boolean(detail)}
        detail={detail}
        onClose={detailOpen ? onCloseDetail : undefined}
        first={first}
        openFirst={openFirst}
        emptyDetail={emptyDetail}
      />
    </Page>
  );
}

interface DetailHeadingProps {
  title: string;
  subtitle?: string;
  backLabel: string;
  onBack?(): void;
  /** Actions, at the end of the line. */
  children?: ReactNode;
}

export const DetailHeading = ({ title, subtitle, backLabel, onBack, children }: DetailHeadingProps) => (
  <Row gap="sm" align="center">
    {onBack && <IconButton icon="arrow-back" label={backLabel} iconSize={24} onPress={onBack} />}
    <Stack gap={0} grow className={styles.words}>
      <Text as="h2" variant="lg" weight="bold" lines={2}>
        {title}
      </Text>
      <Text variant="sm" tone="muted">
        {subtitle}
      </Text>
    </Stack>
    {children}
  </Row>
);
