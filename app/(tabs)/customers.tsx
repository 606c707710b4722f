export { CustomersDirectory as default } from '#features/customers/directory/customers-directory.tsx';
