export { IndexRoute as default } from '#features/shell/routing/first-routes.tsx';
