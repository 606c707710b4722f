/*
 * Lists what needs attention on this device, in labelled groups of rows that lead to a page or to
 * the quick fix assistant. The groups come ready from `useAttentionReviewItems`. With no groups,
 * `loading` decides between the placeholder and the "all caught up" text, so that text does not
 * appear while the items are still being read. Groups that are already there stay visible during a
 * refresh.
 */
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import {
  ATTENTION_REVIEW_SUBTITLE,
  ATTENTION_REVIEW_TITLE,
  type AttentionItem,
} from '#services/sync/health/attention-items.ts';
import { openQuickFixAssistant } from '#state/quick-fix-store.ts';
import {
  Card,
  EmptyState,
  FORM_SCREEN_SETTINGS_MAX_WIDTH,
  ListRow,
  Page,
  Placeholder,
  Section,
  StatusBadge,
  Text,
} from '#ui/index.ts';
import styles from './settings.module.css';
import { useAttentionReviewItems } from './use-attention-review-items.ts';

/**
 * A count of 3 shows "3" in the item's own tone. A count of 0 or none shows "Open", and a primary
 * tone is then softened to neutral. An action that is not an `href` opens the assistant, so a new
 * kind of action needs its own branch.
 */
function AttentionRow({ item: { title, description, count, tone, action } }: { item: AttentionItem }) {
  return (
    <ListRow
      title={title}
      subtitle={description}
      trailing={<StatusBadge label={String(count || 'Open')} tone={!count && tone === 'primary' ? 'neutral' : tone} />}
      onPress={() => (action.type === 'href' ? router.push(action.href) : openQuickFixAssistant('repair_device'))}
    />
  );
}

export function AttentionScreen() {
  const { groups, loading, refresh } = useAttentionReviewItems();
  return (
    <Page
      title={ATTENTION_REVIEW_TITLE}
      maxWidth={FORM_SCREEN_SETTINGS_MAX_WIDTH}
      onBack={useSafeBackHandler()}
      onRefresh={refresh}
    >
      <Text tone="muted">{ATTENTION_REVIEW_SUBTITLE}</Text>
      {groups.map(({ label, items }) => (
        <Section key={items[0]?.id} title={label}>
          <Card padded={false} className={styles.hairlines}>
            {items.map((item) => (
              <AttentionRow key={item.id} item={item} />
            ))}
          </Card>
        </Section>
      ))}
      {groups.length === 0 && loading && <Placeholder />}
      {groups.length === 0 && !loading && (
        <EmptyState
          icon="checkmark-circle-outline"
          title="You're all caught up"
          description="Nothing on this device needs your attention right now."
        />
      )}
    </Page>
  );
}
