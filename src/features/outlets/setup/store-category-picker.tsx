/*
 * Asks what an outlet sells and, if the caller wants it, where it operates, then saves the answers
 * in one profile request. Categories come from a cloud query, while the store's details come from
 * the local database and seed the draft of the place. Save checks the answers first and reports
 * problems in a banner; the caller hears of a saved or failed request through its callbacks.
 */
import { useState } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useDraft } from '#features/shared/use-draft.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { SignupPrimaryButton } from '#features/signup/kit/index.ts';
import { errorMessage, firstText } from '#lib/values.ts';
import { getLocalStore } from '#services/outlets/directory.ts';
import { platformChannelsQuery } from '#services/outlets/setup/queries.ts';
import { saveStoreProfile } from '#services/outlets/store-profile.ts';
import { isStoreTypeScopeComplete, storeTypeScopeBody } from '#services/outlets/store-type-scope.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, Choices, LoadState, Stack, useAction } from '#ui/index.ts';
import { StoreTypeScopeFields } from './store-type-scope-fields.tsx';

interface PickerProps {
  /** The open outlet when none is given. */
  storeId?: string | null;
  showStoreTypeScope?: boolean;
  initialCategoryId?: string | null;
  onSaved(choice: { platformChannelId: string }): void;
  onFailed?(): void;
}

/** What an outlet sells, and where. */
export function StoreCategoryPicker({
  showStoreTypeScope,
  initialCategoryId,
  onSaved,
  onFailed,
  ...props
}: PickerProps) {
  const selected = useAuthStore((state) => state.selectedStore);
  const storeId = props.storeId || selected?.id;
  const local = useLocalQuery(async (db) => (storeId ? getLocalStore(storeId, db) : null), [storeId]);
  // The selected store stands in only when it is the outlet being edited; otherwise another
  // outlet's place would fill the draft.
  const store = local.data ?? (selected?.id === storeId ? selected : null);
  const channels = useCloudQuery(platformChannelsQuery, {});
  const [channelId, setChannelId] = useDraft(initialCategoryId ?? null);
  const [scope, setScope] = useDraft({
    storeTypeScope: firstText(store?.store_type_scope),
    openMarketId: firstText(store?.open_market_id),
  });
  const [error, setError] = useState<string>();

  const save = useAction(async () => {
    // The checks stop at the first gap, so one message shows at a time. For an incomplete place,
    // the message asks for the market if a scope is chosen, and for the scope if not.
    if (!channelId) return setError('Pick what you mainly sell.');
    if (showStoreTypeScope && !isStoreTypeScopeComplete(scope.storeTypeScope, scope.openMarketId))
      return setError(
        scope.storeTypeScope ? 'Pick the open market of this outlet.' : 'Pick your operating environment.',
      );
    if (!storeId) return setError('Open a store before choosing what it sells.');
    setError(undefined);
    try {
      // When the place isn't asked for, this holds a falsy value, and spreading it adds no fields
      // to the request.
      const place = showStoreTypeScope && storeTypeScopeBody(scope);
      await saveStoreProfile(storeId, { platform_channel_id: channelId, ...place });
    } catch (failure) {
      // Called for a failed request only, not for the checks above.
      onFailed?.();
      return setError(errorMessage(failure, 'Failed to save what you sell'));
    }
    // Stays outside the try, so an error thrown by the caller's handler isn't reported as a failed
    // save.
    onSaved({ platformChannelId: channelId });
  });

  return (
    <Stack gap="group">
      <LoadState of={channels} empty="No categories to choose from yet">
        {(list) => (
          <Choices
            label="What you sell"
            options={list.map(({ id, name }) => ({ id, label: name }))}
            value={channelId}
            onChange={(id) => {
              // A new choice also clears the old message, which may no longer apply.
              setChannelId(id);
              setError(undefined);
            }}
          />
        )}
      </LoadState>
      {showStoreTypeScope && (
        <StoreTypeScopeFields
          {...scope}
          countryCode={store?.country_code ?? ''}
          onChange={(chosen) => {
            setScope(chosen);
            setError(undefined);
          }}
        />
      )}
      {error && <Banner tone="danger">{error}</Banner>}
      <SignupPrimaryButton label="Save and continue" loading={save.busy} onPress={save.run} />
    </Stack>
  );
}
