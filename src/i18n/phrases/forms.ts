import type { Phrases } from './phrases'

/** What every form has. */
export const forms: Phrases = {
  Next: { fr: 'Suivant', pt: 'Seguinte', zh: '下一步' },
  Back: { fr: 'Retour', pt: 'Voltar', zh: '返回' },
  Save: { fr: 'Enregistrer', pt: 'Guardar', zh: '保存' },
  Cancel: { fr: 'Annuler', pt: 'Cancelar', zh: '取消' },
  Search: { fr: 'Rechercher', pt: 'Pesquisar', zh: '搜索' },
  Continue: { fr: 'Continuer', pt: 'Continuar', zh: '继续' },
  Submit: { fr: 'Soumettre', pt: 'Submeter', zh: '提交' },
  Required: { fr: 'Obligatoire', pt: 'Obrigatório', zh: '必填' },
  Optional: { fr: 'Facultatif', pt: 'Opcional', zh: '选填' },
  'Auto-set': { fr: 'Défini automatiquement', pt: 'Definido automaticamente', zh: '自动设定' },
}
