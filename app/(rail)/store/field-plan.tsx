export { FieldPlanScreen as default } from '#features/field/plan/field-plan-screen.tsx';
