// What screens take of visits. The duty day imports the files behind this one, since a begin needs the duty day.

export { LIVE_SALE_PRED, OPEN_TICKET_STATUSES, SETTLED_SALE_STATUSES } from '#lib/field/work-sql.ts';
export { captureCoords, GPS_REQUIRED_CODE, isGpsRequired, requireBeginCoords } from './location/capture.ts';
export { getActiveVisit } from './visits/active-visit.ts';
export { beginVisit, endThenBeginVisit, isActiveVisitConflict, isNoOpenDuty } from './visits/begin-visit.ts';
export { discardBlankVisit, endVisit } from './visits/end-visit.ts';
export { type AgentVisit, isOwnVisit } from './visits/visit.ts';
export {
  getVisitBreakdown,
  getVisitMetrics,
  listActiveStoreVisits,
  listVisits,
  VISIT_TABLES,
  type VisitMetrics,
  visitHasWork,
} from './visits/visit-lists.ts';
