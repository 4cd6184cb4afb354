import type { Phrases } from './phrases'

/** The first screening. */
export const screening: Phrases = {
  Direction: { fr: 'Sens', pt: 'Sentido', zh: '方向' },
  Sex: { fr: 'Sexe', pt: 'Sexo', zh: '性别' },
  'Opening camera…': { fr: 'Ouverture de l’appareil photo…', pt: 'A abrir a câmara…', zh: '正在打开相机…' },
  'Scan Passport / ID': {
    fr: 'Scanner passeport / pièce d’identité',
    pt: 'Digitalizar passaporte / identificação',
    zh: '扫描护照/身份证件',
  },
  'IHR Required': { fr: 'RSI requis', pt: 'IHR obrigatório', zh: '需国际卫生条例' },
  Clear: { fr: 'Aucun', pt: 'Sem', zh: '无' },
  'No symptoms': { fr: 'Aucun symptôme', pt: 'Sem sintomas', zh: '无症状' },
  Symptomatic: { fr: 'Symptomatiques', pt: 'Sintomáticos', zh: '有症状' },
  'Referral created': { fr: 'Orientation créée', pt: 'Encaminhamento criado', zh: '已创建转诊' },
  'Quick symptoms': {
    fr: 'Saisie rapide des symptômes',
    pt: 'Seleção rápida de sintomas',
    zh: '快速选择症状',
  },
  'tap to select': { fr: 'toucher pour sélectionner', pt: 'toque para selecionar', zh: '点按选择' },
  'Traveller Name': { fr: 'Nom du voyageur', pt: 'Nome do viajante', zh: '旅客姓名' },
}
