export { StoreTodayRosterPanel as default } from '#features/field/oversight/today-roster-panel.tsx';
