import { create } from 'zustand';

export interface AuthUser {
  id: string;
  username: string;
  email?: string | null;
  phone?: string | null;
  /** Of the account. The job at an outlet stands in its membership. */
  role?: string | null;
  first_name?: string | null;
  last_name?: string | null;
  country_code?: string | null;
  is_active?: boolean | number;
  must_complete_profile?: boolean;
  account_kind?: string | null;
}

/** The current outlet's `stores` row. Outlet set-up puts a reduced one here, so little is certain. */
export interface SelectedStore {
  id: string;
  name: string;
  merchant_id?: string | null;
  owner_id?: string | null;
  platform_channel_id?: string | null;
  store_code?: string | null;
  currency_code?: string | null;
  tax_rate?: number | null;
  is_active?: boolean;
  /** Audience keys: "b2c", "b2b". */
  target?: string[];
  logo_url?: string | null;
  banner_image_url?: string | null;
  phone?: string | null;
  email?: string | null;
  address_line1?: string | null;
  address_line2?: string | null;
  city?: string | null;
  state_province?: string | null;
  postal_code?: string | null;
  country_code?: string | null;
  timezone?: string | null;
  created_at?: string | null;
  updated_at?: string | null;
  /** Just created by a sign-up, and not on this device yet. */
  awaitsDownload?: boolean;
  [column: string]: unknown;
}

export interface DeviceAuthStatus {
  isAuthorized: boolean;
  requiresCode: boolean;
  requiresReclaim: boolean;
  isExempt?: boolean;
  policyActive?: boolean;
  reason?: string;
  status?: string;
  storeId?: string;
  deviceId?: string;
  message?: string;
}

/**
 * online: a server session backs the sign-in. offline: the passcode was checked on this device alone.
 * reauth_required: the server session is gone, and syncing waits for the passcode.
 */
export type AuthMode = 'online' | 'offline' | 'reauth_required';

export interface AuthStoreState {
  user: AuthUser | null;
  /** The user may work; false while a required passcode change is pending. */
  isAuthenticated: boolean;
  authMode: AuthMode | null;
  isLoading: boolean;
  error: string | null;
  currentStoreId: string | null;
  selectedStore: SelectedStore | null;
  deviceAuthStatus: DeviceAuthStatus | null;
  /** Outlets this user has opened on this device, in first-opened order. */
  cachedStoreIds: string[];
  offlineRecoveryMessage: string | null;
  requiresPasscodeRotation: boolean;
  lastCriticalConvergenceAt: string | null;
  criticalConvergenceWarning: string | null;
}

/** Who is signed in and where. Not persisted: `checkAuth` rebuilds it at every start. */
export const useAuthStore = create<AuthStoreState>(() => ({
  user: null,
  isAuthenticated: false,
  authMode: null,
  isLoading: true,
  error: null,
  currentStoreId: null,
  selectedStore: null,
  deviceAuthStatus: null,
  cachedStoreIds: [],
  offlineRecoveryMessage: null,
  requiresPasscodeRotation: false,
  lastCriticalConvergenceAt: null,
  criticalConvergenceWarning: null,
}));

/** The outlet in view; serves as a selector too: `useAuthStore(activeStoreId)`. */
export const activeStoreId = (state: AuthStoreState = useAuthStore.getState()): string | null =>
  state.selectedStore?.id ?? state.currentStoreId;

function cachedStoreIdsWith(storeId: string | null): string[] {
  const { cachedStoreIds } = useAuthStore.getState();
  return !storeId || cachedStoreIds.includes(storeId) ? cachedStoreIds : [...cachedStoreIds, storeId];
}

export function setCurrentStore(storeId: string | null): void {
  useAuthStore.setState({
    currentStoreId: storeId,
    cachedStoreIds: cachedStoreIdsWith(storeId),
    offlineRecoveryMessage: null,
    lastCriticalConvergenceAt: null,
    criticalConvergenceWarning: null,
  });
}

export function setSelectedStore(selectedStore: SelectedStore | null): void {
  const currentStoreId = selectedStore?.id ?? null;
  useAuthStore.setState({
    selectedStore,
    currentStoreId,
    cachedStoreIds: cachedStoreIdsWith(currentStoreId),
    offlineRecoveryMessage: null,
  });
}

export const setUser = (user: AuthUser): void => useAuthStore.setState({ user });

export const setAuthMode = (authMode: AuthMode | null): void => useAuthStore.setState({ authMode });

export const setOfflineRecoveryMessage = (offlineRecoveryMessage: string | null): void =>
  useAuthStore.setState({ offlineRecoveryMessage });

export const requireOnlineLogin = (message = 'You are back online. Enter your passcode to sync.'): void =>
  useAuthStore.setState({ authMode: 'reauth_required', error: null, offlineRecoveryMessage: message });

export const clearError = (): void => useAuthStore.setState({ error: null });

export const completeLoginAfterRotation = (): void =>
  useAuthStore.setState({ isAuthenticated: true, requiresPasscodeRotation: false });

/** For whoever hears the server refuse this device. */
export function markDeviceBlocked(): void {
  useAuthStore.setState({
    deviceAuthStatus: {
      isAuthorized: false,
      requiresCode: false,
      requiresReclaim: false,
      policyActive: false,
      status: 'blocked',
      reason: 'device_blocked',
    },
  });
}
