/*
 * Lays out a report page from top to bottom: the header with toolbar, search and actions, then
 * banners and filter notes, then either a placeholder or the content. Nothing is kept in state
 * here, so the search text, the filter and the loading flag belong to the caller. ReportFrame
 * builds on this page but passes `loading` as false, because it shows its own load state among the
 * children.
 */
import type { CSSProperties, ReactNode } from 'react';
import {
  Banner,
  Button,
  Page,
  type PageHeaderAction,
  PageHeaderActions,
  type PageHeaderExportMenu,
  Placeholder,
  Row,
  SearchField,
  Stack,
  Text,
} from '#ui/index.ts';

export interface ActiveStatFilter {
  label: string;
  value: string;
  onClear(): void;
}

export interface ReportHeaderProps {
  title?: string;
  subtitle?: string;
  keepSubtitle?: boolean;
  onBack?(): void;
  /**
   * False withholds `onBack` from the page even when it is given.
   */
  showBackButton?: boolean;
  searchQuery?: string;
  /**
   * Without this there is no search field, even if `searchQuery` is set.
   */
  onSearchChange?(text: string): void;
  searchPlaceholder?: string;
  actions?: readonly PageHeaderAction[];
  exportMenu?: PageHeaderExportMenu;
  syncMessage?: string | null;
}

export interface ReportScreenLayoutProps extends ReportHeaderProps {
  /**
   * Only the children and the footer wait for it. Banners, the filter bar and the panel stay, so a
   * filter can be cleared in the meantime.
   */
  loading?: boolean;
  loadingLabel?: string;
  /** Beside the title; the search then stands under it. */
  toolbar?: ReactNode;
  /**
   * It stands beside the search field, so it does not show where there is none.
   */
  searchAccessory?: ReactNode;
  headerActionsEnd?: ReactNode;
  banner?: ReactNode;
  headerExtension?: ReactNode;
  activeStatFilter?: ActiveStatFilter | null;
  collapsiblePanel?: ReactNode;
  /**
   * When false, the body grows with the page, and its `minHeight` of 0 lets it shrink below its
   * content; `bodyStyle` can override that minimum.
   */
  scrollable?: boolean;
  bodyStyle?: CSSProperties;
  footer?: ReactNode;
  maxWidth?: number;
  children?: ReactNode;
}

/** The page of a report, or of a list that is read like one. */
export function ReportScreenLayout(props: ReportScreenLayoutProps) {
  const { title, subtitle, onBack, showBackButton = true, actions, exportMenu, toolbar, scrollable = true } = props;
  const field = props.onSearchChange && (
    <SearchField
      data-wants-codes
      value={props.searchQuery ?? ''}
      onChange={props.onSearchChange}
      placeholder={props.searchPlaceholder}
    />
  );
  const search =
    field && props.searchAccessory ? (
      <Row style={{ flex: 1 }}>
        {field}
        {props.searchAccessory}
      </Row>
    ) : (
      field
    );
  // The two uses of `toolbar` below belong together: the search takes the toolbar's slot when that
  // is free, and the body's first line otherwise. Changing one alone would show the search twice
  // or lose it.
  return (
    <Page
      title={title}
      subtitle={subtitle}
      keepSubtitle={props.keepSubtitle}
      scrollable={scrollable}
      footer={!props.loading && props.footer}
      maxWidth={props.maxWidth}
      onBack={showBackButton ? onBack : undefined}
      toolbar={toolbar || search}
      actions={<PageHeaderActions actions={actions} exportMenu={exportMenu} extra={props.headerActionsEnd} />}
    >
      {toolbar && search}
      {props.syncMessage && <Banner>{props.syncMessage}</Banner>}
      {props.banner}
      {props.headerExtension}
      {props.activeStatFilter && <ActiveStatFilterBar {...props.activeStatFilter} />}
      {props.collapsiblePanel}
      {props.loading ? (
        <div>
          <Text as="p" variant="sm" tone="muted">
            {props.loadingLabel}
          </Text>
          <Placeholder of="table" />
        </div>
      ) : (
        <Stack gap="group" grow={!scrollable} style={{ minHeight: 0, ...props.bodyStyle }}>
          {props.children}
        </Stack>
      )}
    </Page>
  );
}

/**
 * It does not hide itself: the button only calls `onClear`, and the bar goes once the caller stops
 * passing the filter.
 */
export function ActiveStatFilterBar({ label, value, onClear }: ActiveStatFilter) {
  return (
    <section aria-label={`Active stat filter: ${label} ${value}`}>
      <Banner
        icon="funnel-outline"
        action={
          <Button
            size="sm"
            variant="ghost"
            icon="close"
            title="Clear Filter"
            aria-label="Clear stat filter"
            onPress={onClear}
          />
        }
      >
        Active Stat Filter:{' '}
        <Text weight="bold">
          {label} ({value})
        </Text>
      </Banner>
    </section>
  );
}
