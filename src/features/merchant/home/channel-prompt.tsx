/*
 * Asks the user to set a store channel for one outlet that has none, and renders nothing while
 * offline or when no such outlet is found. The outlet comes from a local lookup; closing the
 * banner records the dismissal and hides it at once, while "Set channel" leads to the category
 * screen.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { attempt, attemptSync } from '#lib/attempt.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { dismissChannelPrompt, findOutletWithoutChannel, type HomeOutlet } from '#services/merchant/home.ts';
import { Banner, Button, IconButton, Row } from '#ui/index.ts';

export function MerchantStoreChannelPrompt({ outlets }: { outlets: HomeOutlet[] }) {
  const { isOnline } = useNetworkStatus();
  const find = (db?: LocalDb) =>
    attempt('[MerchantStoreChannelPrompt] Failed to resolve channel status', () =>
      findOutletWithoutChannel(outlets, db),
    );
  // The connection is among the dependencies because the banner depends on it as well as on the
  // outlets.
  const { data: outlet } = useLocalQuery(find, [outlets, isOnline], { once: true });
  // Holds an id and not a flag, so a different outlet found later can still show its own banner.
  const [dismissedId, setDismissedId] = useState<string>();
  if (!isOnline || !outlet || outlet.id === dismissedId) return null;

  const dismiss = () => {
    attemptSync('[MerchantStoreChannelPrompt] Failed to dismiss prompt', () => dismissChannelPrompt(outlet.id));
    // The stored dismissal does not change the outlet already held here, so this id is what takes
    // the banner away now.
    setDismissedId(outlet.id);
  };
  // Choosing does not dismiss the prompt: leaving the category screen without a choice records
  // nothing here.
  const choose = () => router.push({ pathname: '/(auth)/store-category', params: { from: 'hub', storeId: outlet.id } });
  return (
    <Banner
      tone="warning"
      icon="storefront-outline"
      title={`What does ${outlet.name} mainly sell?`}
      action={<IconButton icon="close" label="Dismiss store channel reminder" onPress={dismiss} />}
    >
      Pick a store channel so we can suggest product types. You still choose the exact category for each product when
      you add it.
      <Row style={{ marginTop: 'var(--space-sm)' }}>
        <Button size="sm" variant="secondary" title="Set channel" aria-label="Set store channel" onPress={choose} />
      </Row>
    </Banner>
  );
}
