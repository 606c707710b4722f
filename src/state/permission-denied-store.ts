import { create } from 'zustand';

export const DEFAULT_PERMISSION_NOTICE = {
  title: 'Access restricted',
  message: "You don't have permission to perform this action.",
  permission: null,
  hint: 'If you need this, ask the store owner or a manager to update your role.',
};

interface ShownNotice {
  title: string;
  message: string;
  permission: string | null;
  hint: string;
}

interface PermissionDeniedState extends ShownNotice {
  visible: boolean;
  show(notice: ShownNotice): void;
  hide(): void;
}

/** The one "Access restricted" card of the page. Raise it through `showPermissionDenied`. */
export const usePermissionDeniedStore = create<PermissionDeniedState>((set) => ({
  ...DEFAULT_PERMISSION_NOTICE,
  visible: false,
  show: (notice) => set({ ...notice, visible: true }),
  hide: () => set({ visible: false }),
}));

export const hidePermissionDenied = (): void => usePermissionDeniedStore.getState().hide();
