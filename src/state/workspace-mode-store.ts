import { create } from 'zustand';
import { attemptSync } from '#lib/attempt.ts';
import { isRecord } from '#lib/values.ts';
import { keyValueStorage } from '#platform/storage.ts';

export type WorkspaceMode = 'till' | 'field';

type Id = string | null | undefined;

export const WORKSPACE_MODE_STORAGE_KEY = 'pos-workspace-mode-v1';

export const workspaceModeStorageEntryKey = (userId: string, storeId: string): string => `${userId}:${storeId}`;

function readEntries(): Record<string, unknown> {
  const stored = attemptSync('[workspace-mode] Failed to read', () =>
    keyValueStorage.getJson(WORKSPACE_MODE_STORAGE_KEY),
  );
  const entries = isRecord(stored) ? Object.entries(stored) : [];
  return Object.fromEntries(entries.filter(([, mode]) => mode === 'field' || mode === 'till'));
}

export const readWorkspaceMode = (userId: Id, storeId: Id): WorkspaceMode =>
  userId && storeId && readEntries()[workspaceModeStorageEntryKey(userId, storeId)] === 'field' ? 'field' : 'till';

export function persistWorkspaceMode(userId: Id, storeId: Id, mode: WorkspaceMode): WorkspaceMode {
  if (!userId || !storeId) return 'till';
  const entries = readEntries();
  const key = workspaceModeStorageEntryKey(userId, storeId);
  if (mode === 'till') delete entries[key];
  else entries[key] = 'field';
  attemptSync('[workspace-mode] Failed to persist', () => {
    if (Object.keys(entries).length) keyValueStorage.setJson(WORKSPACE_MODE_STORAGE_KEY, entries);
    else keyValueStorage.removeItem(WORKSPACE_MODE_STORAGE_KEY);
  });
  return mode;
}

interface WorkspaceModeState {
  mode: WorkspaceMode;
  userId: string | null;
  storeId: string | null;
  hydrated: boolean;
  /** In memory only. */
  setMode(mode: WorkspaceMode): void;
  hydrate(userId: Id, storeId: Id): WorkspaceMode;
  enterField(userId: Id, storeId: Id): void;
  leaveField(userId?: Id, storeId?: Id): void;
}

/** Which of an outlet's two workspaces is open: the register's or the sales rep's. */
export const useWorkspaceModeStore = create<WorkspaceModeState>((set, get) => {
  function open(mode: WorkspaceMode, userId: Id, storeId: Id): WorkspaceMode {
    set({ mode, userId: userId ?? null, storeId: storeId ?? null, hydrated: true });
    return mode;
  }
  function choose(mode: WorkspaceMode, userId: Id, storeId: Id): void {
    persistWorkspaceMode(userId, storeId, mode);
    open(mode, userId, storeId);
  }
  return {
    mode: 'till',
    userId: null,
    storeId: null,
    hydrated: false,
    setMode: (mode) => set({ mode }),
    hydrate: (userId, storeId) => open(readWorkspaceMode(userId, storeId), userId, storeId),
    enterField: (userId, storeId) => choose('field', userId, storeId),
    leaveField: (userId, storeId) => choose('till', userId ?? get().userId, storeId ?? get().storeId),
  };
});

export const isFieldWorkspaceMode = (mode: string | null | undefined): boolean => mode === 'field';

/** Serves as a selector too: `useWorkspaceModeStore(isFieldWorkspace)`. */
export const isFieldWorkspace = (state: WorkspaceModeState = useWorkspaceModeStore.getState()): boolean =>
  isFieldWorkspaceMode(state.mode);
