/*
 * Shows a banner that counts the user's invitations and opens the page for answering them. With
 * none it stays hidden, unless the caller expects one, and then it tells the user how to get
 * invited.
 */
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { myInvitationsQuery } from '#services/outlets/setup/queries.ts';
import { Banner, Button } from '#ui/index.ts';
import { INVITATION_CHECK_EVERY_MS, useWaitingCheck } from '../use-waiting-check.ts';

/** Leads to the user's invitations while there are some, or while they are `expected`. */
export function InvitationsPrompt({ expected }: { expected?: boolean }) {
  const [first, ...others] = useCloudQuery(myInvitationsQuery, {}).data ?? [];
  // Polls only where an invitation is expected. The hook stands above the early return because
  // hooks must run on every render.
  useWaitingCheck(() => expected && refreshQueries(myInvitationsQuery), INVITATION_CHECK_EVERY_MS);
  if (!first && !expected) return null;
  // With three invitations, others holds two, which gives "3 stores have".
  const senders = others.length > 0 ? `${others.length + 1} stores have` : `${first?.store_name} has`;
  return (
    <Banner
      icon="mail-outline"
      action={
        <Button
          size="sm"
          variant={first ? 'primary' : 'secondary'}
          title="Invitations"
          onPress={() => router.push('/invitations')}
        />
      }
    >
      {first ? `${senders} invited you.` : 'Ask your manager to invite you by your mobile number.'}
    </Banner>
  );
}
