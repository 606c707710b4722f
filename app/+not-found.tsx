export { NotFoundRoute as default } from '#features/shell/routing/first-routes.tsx';
