import { create } from 'zustand';
import type { Path } from '#platform/navigation.ts';

export interface SetupTask {
  label: string;
  description: string;
  route: Path;
  count?: number;
}

export interface Attention {
  newOrders: number;
  stockAlerts: number;
  unreadMessages: number;
  unreadNotifications: number;
  paymentFollowUps: number;
  openCheques: number;
  /** The most pressing first. */
  setupTasks: SetupTask[];
  /** A sync anomaly that deserves a banner and whose resolution is not already on the screen. */
  anomaly: 'uploads' | 'stock' | null;
}

/** What waits for the user at the open outlet. Each room writes its own figures; the navigation shows them. */
export const useAttentionStore = create<Attention>(() => ({
  newOrders: 0,
  stockAlerts: 0,
  unreadMessages: 0,
  unreadNotifications: 0,
  paymentFollowUps: 0,
  openCheques: 0,
  setupTasks: [],
  anomaly: null,
}));
