import type { ReactNode } from 'react';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { Banner } from '../controls/banner.tsx';
import { useSaidOnce } from './said-once.tsx';

export const OFFLINE_TITLE = 'You are offline';
export const OFFLINE_ICON = 'cloud-offline-outline';

interface OfflineNoticeProps {
  /** What the page needs the network for, in a sentence. */
  children?: string;
  /** Where more than the network's status decides. */
  when?: boolean;
  /** What can be done all the same. */
  action?: ReactNode;
}

/** For the top of a page or form that needs the network: nothing while there is one. */
export function OfflineNotice({ children, when, action }: OfflineNoticeProps) {
  const { isOnline } = useNetworkStatus();
  const { saysIt } = useSaidOnce((when ?? !isOnline) ? OFFLINE_TITLE : undefined);
  if (!saysIt) return null;
  return (
    <Banner icon={OFFLINE_ICON} action={action}>
      {`${OFFLINE_TITLE}. ${children ?? 'Connect to the internet to refresh or save this.'}`}
    </Banner>
  );
}
