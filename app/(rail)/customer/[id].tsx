export { CustomerRoute as default } from '#features/customers/account/customer-route.tsx';
