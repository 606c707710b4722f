export { RepCustomersScreen as default } from '#features/customers/rep-book/rep-customers-screen.tsx';
