import { createRouter, createWebHistory } from '@ionic/vue-router'
import { routeGuard } from './guard'
import { ROUTES } from './routes'

export const router = createRouter({ history: createWebHistory('/'), routes: [...ROUTES] })
router.beforeEach(routeGuard)
