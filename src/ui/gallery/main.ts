import '../base.css'
import { IonicVue } from '@ionic/vue'
import { createRouter } from '@ionic/vue-router'
import { createApp } from 'vue'
import { createWebHashHistory } from 'vue-router'
import Gallery from './Gallery.vue'
import RecordsPage from './RecordsPage.vue'

/** The living gallery: `npx vite --port 5181 --bypass-lock`, then /src/ui/gallery/index.html. Never part of a build. */
const router = createRouter({
  history: createWebHashHistory(),
  routes: [
    { path: '/', redirect: '/records' },
    { path: '/records', component: RecordsPage },
    { path: '/form', component: () => import('./FormPage.vue') },
    { path: '/case', component: () => import('./CasePage.vue') },
    { path: '/sections', component: () => import('./SectionsPage.vue') },
  ],
})

const app = createApp(Gallery)
  .use(IonicVue, { animated: false, mode: 'md', focusManagerPriority: ['heading'] })
  .use(router)
await router.isReady()
app.mount('#app')
