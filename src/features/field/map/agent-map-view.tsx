import { lazy, Suspense } from 'react';
import type { MapPoint } from '#lib/trade/field/visit-map.ts';
import styles from './map-view.module.css';

export interface AgentMapHq extends MapPoint {
  name: string;
}

export interface AgentMapRoute {
  agentId: string;
  color: string;
  points: MapPoint[];
}

export interface AgentMapStop extends MapPoint {
  id: string;
  agentId: string;
  sequence: number;
  color: string;
  revenueCents: number;
  customerName: string;
  arrivedAt: string;
  /** Empty while the visit is open. */
  departedAt: string;
}

export interface AgentMapViewProps {
  routes: readonly AgentMapRoute[];
  visits: readonly AgentMapStop[];
  hq: AgentMapHq | null;
  selectedVisitId: string | null;
  onSelectVisit(id: string | null): void;
  /** The others are dimmed; none, when it is empty. */
  focusAgentIds: readonly string[];
  /** How many pixels lie under something that floats over the map. The stops are fitted into the rest. */
  covered?: { top: number; bottom: number };
}

const StreetMap = lazy(() => import('./street-map.tsx'));

/** Fills its parent. */
export const AgentMapView = (props: AgentMapViewProps) => (
  <section className={styles.view} aria-label="Map of the stops">
    <Suspense>
      <StreetMap {...props} />
    </Suspense>
  </section>
);
