// A page with a title has it already; a field screen with a header of its own puts it at the left.
export { DrawerButton as FieldMenuButton } from '#features/shell/chrome/drawer-context.tsx';
