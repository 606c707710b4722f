export { TeamRedirect as default } from '#features/shell/routing/first-routes.tsx';
