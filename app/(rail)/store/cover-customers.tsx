export { AssignmentScreen as default } from '#features/customers/covers/assignment-screen.tsx';
